/*
 * Lets files be dragged onto an element and attached to the next message. While they hover, the
 * element shows a promise of what a drop would do; leaving or dropping takes it back, and a drop
 * hands the files to the composer and opens the chat.
 */
import type { DragEvent } from 'react';
import { readDropped } from '../../canvas/uploads/dropped-content.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { promiseDrop } from '../../ui/drop-place.ts';
import { openChat } from '../../ui/open-view.ts';
import { assistant } from '../assistant.ts';
import { attachFilesToComposer, useAttaching } from '../composer/attach-files.ts';

const holdsFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** The handlers of an element onto which files can be dropped for the next message. */
export const takeDroppedFiles = {
  onDragOver(event: DragEvent<HTMLElement>) {
    if (!holdsFiles(event)) return;
    // Without this the browser wouldn't allow a drop here.
    event.preventDefault();
    const isBusy = assistant.store.getState().isRunning || useAttaching.getState().isAttaching;
    event.dataTransfer.dropEffect = isBusy ? 'none' : 'copy';
    promiseDrop(event.currentTarget, isBusy ? '' : 'Attach to your message');
  },
  onDragLeave(event: DragEvent<HTMLElement>) {
    // The event also fires when the pointer moves onto a child, where the promise has to stay.
    if (!event.currentTarget.contains(event.relatedTarget as Node | null))
      promiseDrop(event.currentTarget);
  },
  onDrop(event: DragEvent<HTMLElement>) {
    promiseDrop(event.currentTarget);
    if (!holdsFiles(event)) return;
    event.preventDefault();
    const { files, folders } = readDropped(event.dataTransfer);
    if (folders.length > 0) showAlert("A folder can't be attached. Drop its files instead.");
    if (files.length > 0 && !assistant.store.getState().isRunning)
      void attachFilesToComposer(files);
    // Whoever attaches something goes on by writing about it.
    openChat();
  },
};
