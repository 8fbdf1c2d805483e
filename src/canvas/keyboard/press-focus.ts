import { isModalOpen, isTextEntryTarget } from '../../ui/key-target.ts';
import { giveKeysTo, KEY_PLACES } from '../focus/card-focus.ts';
import { focusPrompt } from '../focus/prompt-cursor.ts';

/** The fields that store each letter at once. Others, such as names, store their text when they are left. */
const WRITTEN = 'textarea, input[type="url"], [contenteditable="true"]';
const CARD_PANEL = '[data-testid="node-controls"]';

/**
 * The keys go to what was pressed last:
 * - In the panel of a card, its text gets the cursor.
 * - Other panels and menus get the keys themselves, as the browser does it.
 * - On the canvas and the bars over it, the pressed card gets them, or else the selected ones.
 *
 * But a text that is being written keeps the cursor while a button beside it is pressed. Returns the function that
 * stops listening.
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
    if (event.defaultPrevented || isModalOpen() || needsFocus(pressed)) return;
    const panel = pressed.closest(`${KEY_PLACES}, [popover]`);
    // By touch, the text would bring up the keyboard on the screen.
    if (panel?.matches(CARD_PANEL) && !isTouch) focusPrompt(panel);
    const isBesideText =
      pressed.closest(`button, ${CARD_PANEL}`) && isWritingAround(pressed, panel);
    if (panel && !isBesideText) return;
    event.preventDefault();
    if (!isBesideText) giveKeysTo(pressed);
  };
  window.addEventListener('pointerdown', onPointer, options);
  window.addEventListener('mousedown', onPress, options);
  return () => listening.abort();
}

/** Whether a press puts a cursor here, marks words to copy them, or is for a player, which gives the keys back. */
const needsFocus = (pressed: Element) =>
  isTextEntryTarget(pressed) ||
  pressed.matches('video[controls], audio') ||
  (!pressed.closest('button') && getComputedStyle(pressed).userSelect === 'text');

/** Whether somebody is writing in the same panel or card. The bars over the canvas belong to every text. */
function isWritingAround(pressed: Element, panel: Element | null) {
  const { activeElement } = document;
  const isOnCanvas = pressed.closest('#canvas-background') !== null;
  const place = panel ?? pressed.closest(isOnCanvas ? '[data-card-body]' : 'body');
  return activeElement?.matches(WRITTEN) && place?.contains(activeElement);
}
