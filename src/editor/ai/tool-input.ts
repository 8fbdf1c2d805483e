import { useEffect, useEffectEvent } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import { type Editor, useEdit, useEditor, useView } from '../editor-context.tsx';
import { FULL_CROP_RECT } from '../model/crop-rect.ts';
import { loadEditImage } from '../model/edit-image.ts';
import type { CropRegion, EditSnapshot } from '../model/snapshot.ts';
import { renderEditedCrop } from '../render/edited-crop.ts';
import type { ToolInput } from './ai-state.ts';

/**
 * The part of the picture that a service gets: a single crop, or the whole picture when there are
 * several crops.
 */
function aiToolInputCrop({ crops: [first, ...others] }: EditSnapshot): CropRegion {
  const crop = first as CropRegion;
  return others.length > 0
    ? { ...crop, aspect: 'free', cornerRadius: 0, rect: FULL_CROP_RECT }
    : crop;
}

/** Renders the picture with all edits, as a service gets it. */
export function renderToolInput({ session, view }: Editor) {
  const { imageUrl, snapshot } = session.store.getState();
  const { displaySize: shownSize } = view.getState();
  return renderEditedCrop({ imageUrl, snapshot, crop: aiToolInputCrop(snapshot), shownSize });
}

interface Preparation {
  isNeeded?: boolean;
  /** Called with the rendered picture, and with undefined while it is being rendered. */
  onChange(input: ToolInput | undefined): void;
  failure: string;
}

/** Keeps the rendered picture ready for sending, and renders it again after each edit. */
export function useToolInput({ isNeeded = true, onChange, failure }: Preparation) {
  const editor = useEditor();
  const snapshot = useEdit((edit) => edit.snapshot);
  const source = useView((view) => view.source);
  const report = useEffectEvent(onChange);
  const fail = useEffectEvent((error: unknown) =>
    editor.session.store.setState({ error: messageOf(error) || failure }),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is rendered from both.
  useEffect(() => {
    if (!isNeeded) return;
    let isWanted = true;
    report(undefined);
    if (source) {
      prepare(editor).then(
        (input) => isWanted && report(input),
        (error) => isWanted && fail(error),
      );
    }
    return () => {
      isWanted = false;
    };
  }, [editor, isNeeded, source, snapshot]);
}

async function prepare(editor: Editor): Promise<ToolInput> {
  const url = await renderToolInput(editor);
  const { naturalWidth: width, naturalHeight: height } = await loadEditImage(url);
  return { url, size: { width, height } };
}
