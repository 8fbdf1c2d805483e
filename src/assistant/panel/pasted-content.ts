import type { ClipboardEvent } from 'react';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import { openChat } from '../../ui/open-view.ts';
import { attachFilesToComposer } from '../composer/attach-files.ts';
import { appendToDraft } from '../run/draft.ts';

/** Takes a picture or a file that is pasted, and a text that is pasted beside the fields, for the next message. */
export function takePastedContent(event: ClipboardEvent<HTMLElement>) {
  const text = event.clipboardData.getData('text/plain');
  const files = [...event.clipboardData.files];
  if (!text && files.length > 0) {
    attachFilesToComposer(files);
  } else if (text && !isTextEntryTarget(event.target)) {
    appendToDraft(text);
    // The focus moves to the message field, but only after the event: the browser would paste there, too.
    setTimeout(openChat);
  }
}
