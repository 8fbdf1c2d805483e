import { messageOf } from '../../../shared/failure.ts';
import { watchAccount } from '../../backend/kept-for-account.ts';
import { showNote } from '../../ui/alerts.tsx';
import { isUpscaled } from '../ai/ai-state.ts';
import type { Editor } from '../editor-context.tsx';
import { toDataUrl } from '../model/edit-image.ts';
import { describeLoss, renderEditedCrop } from '../render/edited-crop.ts';

export interface EditedImage {
  /** The address of a PNG for each crop, in order. The addresses work only until the pictures are saved. */
  dataUrls: readonly string[];
  /** "overwrite" is only possible with a single crop. */
  mode: 'new-node' | 'overwrite';
  title: string;
}

/** Saves the pictures. If it throws, the editor shows the error and stays open. */
export type SaveEditedImage = (edited: EditedImage) => Promise<void>;

/** The settings for rendering the open picture. An upscaled one keeps the size that was paid for. */
function outputOf(editor: Editor) {
  const { imageUrl, snapshot } = editor.session.store.getState();
  return {
    imageUrl,
    snapshot,
    shownSize: editor.view.getState().displaySize,
    longestSide: isUpscaled(editor) ? Number.POSITIVE_INFINITY : undefined,
  };
}

/** Renders all crops and saves them. `onSave` closes the editor. */
export async function saveEdits(
  editor: Editor,
  { mode, title }: Omit<EditedImage, 'dataUrls'>,
  onSave: SaveEditedImage,
) {
  const { session } = editor;
  const { getState, setState } = session.store;
  if (getState().busyWith) return;
  session.settleGesture();
  const output = outputOf(editor);
  const { crops } = output.snapshot;
  if (mode === 'overwrite' && crops.length > 1) {
    return setState({ error: 'Overwrite is unavailable when saving multiple crops.' });
  }
  setState({ busyWith: 'saving', error: '' });
  const isSameAccount = watchAccount();
  let dataUrls: string[] = [];
  try {
    const files = await Promise.all(crops.map((crop) => renderEditedCrop({ ...output, crop })));
    dataUrls = files.map((file) => URL.createObjectURL(file));
    await onSave({ dataUrls, mode, title });
    const { naturalSize } = getState();
    const losses = crops.map((crop) =>
      describeLoss(naturalSize, output.snapshot, crop, output.longestSide),
    );
    const loss = losses.find(Boolean);
    if (loss && isSameAccount()) showNote(loss);
  } catch (error) {
    setState({ error: messageOf(error) || 'Image edit failed.' });
  } finally {
    for (const url of dataUrls) URL.revokeObjectURL(url);
    setState({ busyWith: undefined });
  }
}

/** Copies the first crop to the clipboard. Answers whether that has worked. */
export async function copyEditedImage(editor: Editor) {
  const { getState, setState } = editor.session.store;
  if (getState().busyWith) return false;
  setState({ error: '' });
  try {
    const { clipboard } = navigator;
    const picture = await renderEditedCrop(outputOf(editor));
    if (clipboard?.write && typeof ClipboardItem === 'function') {
      await clipboard.write([new ClipboardItem({ 'image/png': picture })]);
    } else if (clipboard?.writeText) await clipboard.writeText(await toDataUrl(picture));
    else throw new Error('Image clipboard access is unavailable.');
    return true;
  } catch (error) {
    setState({ error: messageOf(error) || 'Could not copy the image.' });
    return false;
  }
}
