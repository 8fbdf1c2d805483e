import { messageOf } from '../../../shared/failure.ts';
import type { Editor } from '../editor-context.tsx';
import { renderEditedCrop } from '../render/edited-crop.ts';

export interface EditedImage {
  /** A PNG for each crop, in order. */
  dataUrls: readonly string[];
  /** "overwrite" is only possible with a single crop. */
  mode: 'new-node' | 'overwrite';
  title: string;
}

/** Saves the pictures. If it throws, the editor shows the error and stays open. */
export type SaveEditedImage = (edited: EditedImage) => Promise<void>;

/** Renders all crops and saves them. `onSave` closes the editor. */
export async function saveEdits(
  { session, view }: Editor,
  { mode, title }: Omit<EditedImage, 'dataUrls'>,
  onSave: SaveEditedImage,
) {
  const { getState, setState } = session.store;
  if (getState().busyWith) return;
  session.settleGesture();
  const { imageUrl, snapshot } = getState();
  if (mode === 'overwrite' && snapshot.crops.length > 1) {
    return setState({ error: 'Overwrite is unavailable when saving multiple crops.' });
  }
  setState({ busyWith: 'saving', error: '' });
  try {
    const shownSize = view.getState().displaySize;
    const dataUrls = await Promise.all(
      snapshot.crops.map((crop) => renderEditedCrop({ imageUrl, snapshot, crop, shownSize })),
    );
    await onSave({ dataUrls, mode, title });
  } catch (error) {
    setState({ error: messageOf(error) || 'Image edit failed.' });
  } finally {
    setState({ busyWith: undefined });
  }
}

/** Copies the first crop to the clipboard. Answers whether that has worked. */
export async function copyEditedImage({ session, view }: Editor) {
  const { getState, setState } = session.store;
  if (getState().busyWith) return false;
  setState({ error: '' });
  const { imageUrl, snapshot } = getState();
  try {
    const { clipboard } = navigator;
    const shownSize = view.getState().displaySize;
    const dataUrl = await renderEditedCrop({ imageUrl, snapshot, shownSize });
    if (clipboard?.write && typeof ClipboardItem === 'function') {
      const picture = await (await fetch(dataUrl)).blob();
      await clipboard.write([new ClipboardItem({ 'image/png': picture })]);
    } else if (clipboard?.writeText) await clipboard.writeText(dataUrl);
    else throw new Error('Image clipboard access is unavailable.');
    return true;
  } catch (error) {
    setState({ error: messageOf(error) || 'Could not copy the image.' });
    return false;
  }
}
