import { usePendingMedia } from '../canvas/uploads/pending-media.ts';
import { useOpenView } from '../ui/open-view.ts';
import { project } from '../workflow/index.ts';

let isKept = true;

/** Closing asks first as long as something is only in this window, also when nobody is signed in. */
function tell() {
  const isMediaComing = usePendingMedia.getState().coming.length > 0;
  const { isPictureEdited } = useOpenView.getState();
  const isKeptNow = project.store.getState().isKept && !isMediaComing && !isPictureEdited;
  if (isKeptNow === isKept) return;
  isKept = isKeptNow;
  if (window.morlavex) window.morlavex.reportChangesKept(isKept);
  // The browser has its own question.
  else window.onbeforeunload = isKept ? null : (event) => event.preventDefault();
}

project.store.subscribe(tell);
usePendingMedia.subscribe(tell);
useOpenView.subscribe(tell);
