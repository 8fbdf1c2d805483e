import { canvas, isNodeSelected } from '../../document/store.ts';
import { isModalOpen, isTextEntryTarget } from '../../ui/key-target.ts';
import { useGestures } from '../activity/gesture-store.ts';
import {
  cardIdOf,
  focusedCardId,
  giveKeysTo,
  hasCanvasKeys,
  KEY_PLACES,
  unmarkWords,
} from '../focus/card-focus.ts';
import { focusPrompt } from '../focus/prompt-cursor.ts';

/** The fields that store each letter at once. Others, such as names, store their text when they are left. */
const WRITTEN = 'textarea, input[type="url"], [contenteditable="true"]';

/**
 * The keys go to what was pressed last. The browser would give them to the pressed button alone, or leave them
 * where they were. Here they go to the card whose name, button or picture is pressed, or to the text of the
 * pressed panel. A press on a bar over the canvas leaves them where they are. Returns the function that stops
 * listening.
 */
export function keepFocusAtPress() {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let isTouch = false;
  const onPointer = ({ pointerType }: PointerEvent) => {
    isTouch = pointerType === 'touch';
  };
  const onPress = (event: MouseEvent) => {
    const pressed = event.target as Element;
    // The second press of a double click, on what has appeared under the pointer since, means nothing.
    if (event.defaultPrevented) return;
    if (isModalOpen() || isForText(pressed)) return;
    const place = pressed.closest(`${KEY_PLACES}, [popover]`);
    if (!place && pressed.closest('#canvas-background')) return pressCanvas(event, pressed);
    const panel = pressed.closest('[data-testid="node-controls"]');
    const isInPanel = panel !== null && place?.contains(panel);
    // By touch, the text would bring up the keyboard on the screen.
    if (isInPanel && !isTouch) focusPrompt(panel);
    if ((isInPanel || pressed.closest('button')) && isKept(place)) event.preventDefault();
  };
  window.addEventListener('pointerdown', onPointer, options);
  window.addEventListener('mousedown', onPress, options);
  return () => listening.abort();
}

function pressCanvas(event: MouseEvent, pressed: Element) {
  // The middle button only moves the view.
  if (event.button === 1) return;
  // A player uses some keys itself, and the browser gives it the focus.
  if (pressed.matches('video, audio')) return unmarkWords();
  event.preventDefault();
  const body = document.activeElement?.closest('[data-card-body]');
  const isBesideText = isWriting() && pressed.closest('button') && body?.contains(pressed);
  if (!isBesideText) giveKeysTo(pressed);
  const id = cardIdOf(pressed);
  const isPicking = event.shiftKey || event.metaKey;
  if (id && event.button === 0 && !isPicking && pressed.closest('button')) selectAfterClick(id);
}

/**
 * The keys act on the selected cards, so that whose button was pressed becomes the selected one. Not before the click
 * has done its work: a selected card looks different, and the button would go away from under the pointer. For the
 * same reason its panel stays closed. It could cover the button of the next card.
 */
function selectAfterClick(id: string) {
  const select = () => {
    // The click may have led elsewhere, such as to a new card or into a dialog.
    if (focusedCardId() !== id || isNodeSelected(canvas.getState(), id)) return;
    useGestures.setState({ suppressedChromeNodeIds: [id] });
    canvas.select([id]);
  };
  window.addEventListener('click', () => setTimeout(select), { capture: true, once: true });
}

/** Whether a press puts a cursor into a field here, or marks words to copy them. */
const isForText = (pressed: Element) =>
  isTextEntryTarget(pressed) ||
  (!pressed.closest('button') && getComputedStyle(pressed).userSelect === 'text');

/** Whether the focus stays where it is when a button in this place is pressed. */
const isKept = (place: Element | null) =>
  place ? isWriting() && place.contains(document.activeElement) : isWriting() || hasCanvasKeys();

const isWriting = () => document.activeElement?.matches(WRITTEN) ?? false;
