import { isModalOpen, isTextEntryTarget, ownsKeys } from '../../ui/key-target.ts';
import { canvas } from '../store.ts';
import type { CanvasAction } from './action.ts';
import { canvasActions } from './index.ts';

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

function matches(shortcut: string, event: Keys) {
  const modifiers = shortcut.split('+');
  const key = modifiers.pop() as string;
  // Keyboards of other alphabets have no such letter; there the place of the key counts.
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

export const actionFor = (event: Keys): CanvasAction | undefined =>
  Object.values<CanvasAction>(canvasActions).find(
    ({ shortcuts, isSystemShortcut }) =>
      !isSystemShortcut && shortcuts?.some((shortcut) => matches(shortcut, event)),
  );

/** As menus write it: "Ctrl⇧Z". */
export const shortcutText = ({ shortcuts: [shortcut] = [] }: CanvasAction) =>
  shortcut
    ?.replace('Mod+', 'Ctrl')
    .replace('Shift+', '⇧')
    .replace(/^Delete$/, 'Del');

function handleKey(event: KeyboardEvent) {
  if (isTextEntryTarget(event.target) || isTextEntryTarget(document.activeElement)) return;
  if (ownsKeys(event.target)) return;
  const action = actionFor(event);
  if (!action || isModalOpen()) return;
  if (event.ctrlKey || event.metaKey) {
    event.preventDefault();
    event.stopPropagation();
  }
  action.run({ nodeIds: canvas.getState().selectedNodeIds });
}

/** Listens before anything on the page does; answers with the way to stop. */
export function listenForShortcuts() {
  document.addEventListener('keydown', handleKey, { capture: true });
  return () => document.removeEventListener('keydown', handleKey, { capture: true });
}
