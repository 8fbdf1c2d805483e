import { canvas } from '../document/store.ts';
import { formattedTextOf } from '../ui/formatted-text.ts';
import { isCanvasCovered, isModalOpen, isTextEntryTarget } from '../ui/key-target.ts';
import { canvasActions } from './actions/index.ts';
import { handleCanvasPaste } from './clipboard/paste.ts';
import { followPasteTarget } from './clipboard/paste-target.ts';
import { cardIdOf, hasCanvasKeys } from './focus/card-focus.ts';

/** Copies the text that is marked on the page, with its bold words, lists and tables. */
function copyMarkedText({ clipboardData }: ClipboardEvent, marked: Selection) {
  clipboardData?.setData('text/plain', marked.toString());
  const html = formattedTextOf(marked.getRangeAt(0));
  if (html) clipboardData?.setData('text/html', html);
}

/**
 * The card in whose text a picture alone is pasted. A text takes no pictures, so this one is for the canvas.
 */
function cardAtPictureInText({ clipboardData }: ClipboardEvent) {
  const isPictureAlone =
    !clipboardData?.getData('text/plain') &&
    [...(clipboardData?.files ?? [])].some(({ type }) => type.startsWith('image/'));
  return isPictureAlone && !isCanvasCovered()
    ? canvas.getNode(cardIdOf(document.activeElement) ?? '')
    : undefined;
}

/** Handles the browser's copy and paste events, which come from shortcuts and from the system's menus. */
export function listenForClipboard(surface: HTMLElement) {
  const onCopy = (event: ClipboardEvent) => {
    // From a text that is being written, the browser copies by itself.
    if (isTextEntryTarget(document.activeElement)) return;
    const marked = document.getSelection();
    const context = { nodeIds: canvas.getState().selectedNodeIds };
    if (marked?.type === 'Range') copyMarkedText(event, marked);
    else if (!isModalOpen() && context.nodeIds.length > 0) canvasActions.copy.run(context);
    else return;
    event.preventDefault();
  };
  const onPaste = async (event: ClipboardEvent) => {
    const writtenCard = hasCanvasKeys() ? undefined : cardAtPictureInText(event);
    if (!hasCanvasKeys() && !writtenCard) return;
    event.preventDefault();
    const isTaken = await handleCanvasPaste(event, writtenCard);
    if (!isTaken) console.debug('Clipboard did not contain a supported canvas payload.');
  };
  // On Linux the middle button pastes marked text, which only the canvas and text fields should take.
  const onRelease = (event: PointerEvent) => {
    const isMeant = surface.contains(event.target as Node) || isTextEntryTarget(event.target);
    if (event.button === 1 && !isMeant) event.preventDefault();
  };
  const unfollow = followPasteTarget(surface);
  window.addEventListener('pointerup', onRelease);
  window.addEventListener('copy', onCopy);
  window.addEventListener('paste', onPaste);
  return () => {
    unfollow();
    window.removeEventListener('pointerup', onRelease);
    window.removeEventListener('copy', onCopy);
    window.removeEventListener('paste', onPaste);
  };
}
