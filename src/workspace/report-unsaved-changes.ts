import { usePendingMedia } from '../canvas/activity/pending-media.ts';
import { useOpenView } from '../ui/open-view.ts';
import { project } from '../workflow/index.ts';

let isKept = true;

/**
 * Tells the shell whether anything exists only in this window, so that closing asks first. This also
 * applies without an account.
 */
function tell() {
  const isMediaComing = usePendingMedia.getState().coming.length > 0;
  const { isPictureEdited } = useOpenView.getState();
  const isKeptNow = project.store.getState().isKept && !isMediaComing && !isPictureEdited;
  if (isKeptNow === isKept) return;
  isKept = isKeptNow;
  if (window.morlavex) window.morlavex.reportChangesKept(isKept);
  // A browser asks with its own dialog.
  else window.onbeforeunload = isKept ? null : (event) => event.preventDefault();
}

project.store.subscribe(tell);
usePendingMedia.subscribe(tell);
useOpenView.subscribe(tell);
