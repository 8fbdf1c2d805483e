import { isModalOpen, isTextEntryTarget } from '../../ui/key-target.ts';
import { hasCanvasKeys, KEY_PLACES } from '../focus/card-focus.ts';
import { focusPrompt } from '../focus/prompt-cursor.ts';

/** The fields that store each letter at once. Others, such as names, store their text when they are left. */
const WRITTEN = 'textarea, input[type="url"], [contenteditable="true"]';

/**
 * The browser gives the focus, and with it the next key, to each button that is pressed. Here the person goes
 * on with the text: with that of the card's panel, or with the one that had the focus. And a press on a bar
 * over the canvas leaves the keys to the canvas. Returns the function that stops listening.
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
    if (isModalOpen() || isForText(pressed)) return;
    const place = pressed.closest(`${KEY_PLACES}, [popover]`);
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

/** Whether a press puts a cursor into a field here, or marks words to copy them. */
const isForText = (pressed: Element) =>
  isTextEntryTarget(pressed) ||
  (!pressed.closest('button') && getComputedStyle(pressed).userSelect === 'text');

/** Whether the focus stays where it is when a button in this place is pressed. */
function isKept(place: Element | null) {
  const { activeElement } = document;
  const isWriting = activeElement?.matches(WRITTEN) ?? false;
  return place ? isWriting && place.contains(activeElement) : isWriting || hasCanvasKeys();
}
