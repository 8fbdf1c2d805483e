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
export const showOpenDialog = (options: OpenDialogOptions) =>
  onWindow(dialog.showOpenDialog.bind(dialog), options);
export const showSaveDialog = (options: SaveDialogOptions) =>
  onWindow(dialog.showSaveDialog.bind(dialog), options);
