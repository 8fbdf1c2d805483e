import { useSpokenNews } from '../../ui/spoken-news.tsx';
import { useEditor } from '../editor-context.tsx';
import { PanelNote } from '../ToolPanel.tsx';
import { type DoodleState, useDoodles } from './doodle-state.ts';
import { textBeingWritten } from './text-edits.ts';

/**
 * Tells which keys work on the picture, once it has the focus by keyboard. Whoever writes a text learns them in any
 * case: Escape would throw it away, and what doesn't fit beside the rest would be cut off.
 */
export function KeyHint() {
  const editor = useEditor();
  const hint = useDoodles((state) =>
    state.textEdit && textBeingWritten(editor, state.textEdit).width >= 1
      ? 'Shift+Enter begins a new line'
      : hintOf(state),
  );
  useSpokenNews(hint);
  return hint && <PanelNote>{hint}</PanelNote>;
}

function hintOf({ isReachedByKeys, selectedIds, textEdit, tool }: DoodleState) {
  if (textEdit) return 'Enter keeps the text, Shift+Enter begins a new line, Escape drops it';
  if (!isReachedByKeys) return undefined;
  if (selectedIds.length > 0) return 'Arrow keys move it, Delete removes it, Escape lets it go';
  return tool === 'text' ? 'Enter begins a text' : undefined;
}
