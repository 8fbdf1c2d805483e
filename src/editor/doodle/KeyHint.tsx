import { PanelNote } from '../ToolPanel.tsx';
import { type DoodleState, useDoodles } from './doodle-state.ts';

/** Says what the keys do on the picture, once they have come there. */
export function KeyHint() {
  const hint = useDoodles(hintOf);
  return hint && <PanelNote>{hint}</PanelNote>;
}

function hintOf({ isReachedByKeys, keyPen, selectedIds, tool }: DoodleState) {
  if (!isReachedByKeys) return undefined;
  if (keyPen?.isDown) return 'Arrow keys draw, Enter lifts the pen, Escape takes it back';
  if (selectedIds.length > 0) return 'Arrow keys move it, Delete removes it';
  if (tool === 'text') return 'Enter begins a text';
  return keyPen ? 'Arrow keys move the pen, Enter sets it down' : 'Enter takes up the pen';
}
