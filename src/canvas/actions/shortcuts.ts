import { canvas } from '../../document/store.ts';
import { showNote } from '../../ui/alerts.tsx';
import { hasOwnHistory, keepFieldHistories, travelInField } from '../../ui/field-history.ts';
import { isCanvasCovered, isTextEntryTarget, ownsKeys } from '../../ui/key-target.ts';
import { cardIdOf, hasCanvasKeys } from '../focus/card-focus.ts';
import type { CanvasAction } from './action.ts';
import { canvasActions } from './index.ts';
import { changesChoice } from './undo.ts';

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

function matches(shortcut: string, event: Keys) {
  const modifiers = shortcut.split('+');
  const key = modifiers.pop() as string;
  // Cyrillic, Greek and other keyboards have no such letter, so the physical key counts.
  const isOtherAlphabet = event.key.length === 1 && event.key > '\x7f';
  const isKey =
    event.key.toLowerCase() === key.toLowerCase() ||
    (isOtherAlphabet && event.code === `Key${key}`);
  if (!isKey || modifiers.length === 0) return isKey;
  const isHeld = modifiers.includes('Mod')
    ? event.ctrlKey || event.metaKey
    : event.ctrlKey && !event.metaKey;
  return isHeld && event.shiftKey === modifiers.includes('Shift');
}

const actionFor = (event: Keys): CanvasAction | undefined =>
  Object.values<CanvasAction>(canvasActions).find(
    ({ shortcuts, isSystemShortcut }) =>
      !isSystemShortcut && shortcuts?.some((shortcut) => matches(shortcut, event)),
  );

const KEY_NAMES: Record<string, string> = { Mod: 'Ctrl', Shift: '⇧', Delete: 'Del' };

/** The shortcut's keys as menus write them ("Ctrl", "⇧", "Z"), and as `aria-keyshortcuts` needs it. */
export const describeShortcut = ({ shortcuts: [shortcut] = [] }: CanvasAction) =>
  shortcut === undefined
    ? undefined
    : {
        names: shortcut.split('+').map((key) => KEY_NAMES[key] ?? key),
        keys: shortcut.replace('Mod', 'Control'),
      };

function handleKey(event: KeyboardEvent) {
  const action = actionFor(event);
  if (!action || !(hasCanvasKeys() || isLeftToCanvas(event, action))) return;
  const context = { nodeIds: canvas.getState().selectedNodeIds };
  if (action.isAvailable?.(context) === false) {
    const refusal = action.refusal?.();
    if (refusal) showNote(refusal);
    return;
  }
  if (event.ctrlKey || event.metaKey) {
    event.preventDefault();
    event.stopPropagation();
  }
  if (event.repeat && !action.repeats) return;
  action.run(context);
}

/**
 * Whether the keys run the action although something beside the canvas has the focus. Undo also takes back
 * what was done there, and Escape leads back to the canvas.
 */
function isLeftToCanvas(event: KeyboardEvent, action: CanvasAction) {
  const isUndo = action === canvasActions.undo || action === canvasActions.redo;
  if (!isUndo && action !== canvasActions.clearSelection) return false;
  const { activeElement } = document;
  if (isTextEntryTarget(activeElement) && (!isUndo || travelInText(event, action))) return false;
  return !ownsKeys(activeElement, { isUndo }) && !isCanvasCovered();
}

let lastPressed: Element | null = null;
const notePress = ({ target }: PointerEvent) => {
  lastPressed = target as Element;
};

/**
 * Undoes or redoes a phrase of the focused text. Answers false where the canvas has to undo: nothing was written in the
 * text, or the model or a setting of its card was chosen last. That leaves the cursor in the text, which is only meant
 * again once it has been pressed.
 */
function travelInText(event: KeyboardEvent, action: CanvasAction) {
  const { activeElement } = document;
  // The browser does it by itself, as in a password.
  if (!hasOwnHistory(activeElement)) return true;
  event.preventDefault();
  const direction = action === canvasActions.undo ? 'past' : 'future';
  const id = cardIdOf(activeElement);
  if (id && !activeElement?.contains(lastPressed) && changesChoice(direction, id)) return false;
  return travelInField(activeElement, direction);
}

/** Listens for shortcuts before any other element does. Returns the function that stops listening. */
export function listenForShortcuts() {
  const stopHistories = keepFieldHistories();
  document.addEventListener('pointerdown', notePress, { capture: true });
  document.addEventListener('keydown', handleKey, { capture: true });
  return () => {
    stopHistories();
    document.removeEventListener('pointerdown', notePress, { capture: true });
    document.removeEventListener('keydown', handleKey, { capture: true });
  };
}
