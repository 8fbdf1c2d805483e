import { speak } from '../../ui/spoken-news.tsx';
import type { Editor } from '../editor-context.tsx';

/** Takes back the last edit. */
export const undo = ({ session }: Editor) =>
  speak(session.undoEdit() ? 'Undone' : 'There is nothing to undo');

/** Makes the last undone edit again. */
export const redo = ({ session }: Editor) =>
  speak(session.redoEdit() ? 'Redone' : 'There is nothing to redo');
