import { canvas } from '../document/store.ts';
import { isCanvasCovered, isModalOpen, isTextEntryTarget } from '../ui/key-target.ts';
import { canvasActions } from './actions/index.ts';
import { copyMarkedText } from './clipboard/copy-marked-text.ts';
import { handleCanvasPaste } from './clipboard/paste.ts';
import { followPasteTarget } from './clipboard/paste-target.ts';
import { cardIdOf, hasCanvasKeys } from './focus/card-focus.ts';

/**
 * Whether copy and paste are for a text: one that is being written, or one that is marked on the page.
 */
const isTextMeant = () =>
  isTextEntryTarget(document.activeElement) || document.getSelection()?.type === 'Range';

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
    if (isTextMeant()) return copyMarkedText(event);
    const context = { nodeIds: canvas.getState().selectedNodeIds };
    if (isModalOpen() || context.nodeIds.length === 0) return;
    event.preventDefault();
    canvasActions.copy.run(context);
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
