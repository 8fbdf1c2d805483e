import {
  type BaseWindow,
  dialog,
  type MessageBoxOptions,
  type OpenDialogOptions,
  type SaveDialogOptions,
} from 'electron';
import { findWindow } from './find-window.ts';

interface Show<Options, Answer> {
  (window: BaseWindow, options: Options): Promise<Answer>;
  (options: Options): Promise<Answer>;
}

/**
 * Attaches the dialog to the window. Alone it could lie behind the window, and on macOS it would
 * block this whole process.
 */
function onWindow<Options, Answer>(show: Show<Options, Answer>, options: Options) {
  const window = findWindow();
  // A dialog of a minimized window would be hidden with it.
  if (window?.isMinimized()) window.restore();
  return window ? show(window, options) : show(options);
}

export const showMessageBox = (options: MessageBoxOptions) =>
  onWindow(dialog.showMessageBox.bind(dialog), options);

let openFileDialogs = 0;

/** Whether the person is choosing files or folders, or a name for one. */
export const isChoosingFiles = () => openFileDialogs > 0;

function whileChoosing<Answer>(answer: Promise<Answer>) {
  openFileDialogs += 1;
  return answer.finally(() => {
    openFileDialogs -= 1;
  });
}

export const showOpenDialog = (options: OpenDialogOptions) =>
  whileChoosing(onWindow(dialog.showOpenDialog.bind(dialog), options));
export const showSaveDialog = (options: SaveDialogOptions) =>
  whileChoosing(onWindow(dialog.showSaveDialog.bind(dialog), options));
