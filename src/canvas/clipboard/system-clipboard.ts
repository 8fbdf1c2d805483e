/*
 * Connects the window's copy and paste events with the canvas, and follows the pointer over the
 * surface so that a paste knows its place. The returned function undoes all of this and has to be
 * called when the surface goes away.
 */
import { isModalOpen } from '../../ui/key-target.ts';
import { canvasActions } from '../actions/index.ts';
import { canvas } from '../store.ts';
import { handleCanvasPaste } from './paste.ts';
import { canHandleCanvasPaste, followPasteTarget } from './paste-target.ts';

/** Follows the system's own ways to copy and paste, whether by keys or by a menu. */
export function listenForClipboard(surface: HTMLElement) {
  const onCopy = (event: ClipboardEvent) => {
    const context = { nodeIds: canvas.getState().selectedNodeIds };
    // Returning before preventDefault leaves the browser's own copying in force, as when no node
    // is selected.
    if (isModalOpen() || !canHandleCanvasPaste() || context.nodeIds.length === 0) return;
    event.preventDefault();
    canvasActions.copy.run(context);
  };
  const onPaste = async (event: ClipboardEvent) => {
    if (isModalOpen() || !canHandleCanvasPaste()) return;
    // Has to come before the await: once the event has been dispatched, its default can't be
    // prevented any more.
    event.preventDefault();
    const isTaken = await handleCanvasPaste(event);
    if (!isTaken) console.debug('Clipboard did not contain a supported canvas payload.');
  };
  const unfollow = followPasteTarget(surface);
  window.addEventListener('copy', onCopy);
  window.addEventListener('paste', onPaste);
  return () => {
    unfollow();
    window.removeEventListener('copy', onCopy);
    window.removeEventListener('paste', onPaste);
  };
}
