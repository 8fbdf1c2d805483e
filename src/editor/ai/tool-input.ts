import { useEffect, useEffectEvent } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import { type Editor, useEdit, useEditor, useView } from '../editor-context.tsx';
import { FULL_CROP_RECT } from '../model/crop-rect.ts';
import { loadEditImage } from '../model/edit-image.ts';
import type { AiToolId } from '../model/edit-session.ts';
import type { CropRegion, EditSnapshot } from '../model/snapshot.ts';
import { fullSizeOf, MAX_OUTPUT_LONG_SIDE, renderEditedCrop } from '../render/edited-crop.ts';
import type { ToolInput } from './ai-state.ts';

/**
 * The part of the picture that a service gets: a single crop, or the whole picture when there are
 * several crops.
 */
export function aiToolInputCrop({ crops: [first, ...others] }: EditSnapshot): CropRegion {
  const crop = first as CropRegion;
  return others.length > 0
    ? { ...crop, aspect: 'free', cornerRadius: 0, rect: FULL_CROP_RECT }
    : crop;
}

/**
 * The longest side of the picture as it is sent to extend it or to remove its background. Even when it is
 * extended from 1:2 to 2:1, the result has fewer pixels than the 5000 × 5000 that the service can make.
 */
const LONGEST_SENT_SIDE = 3500;

/** How many times as wide and as high the service makes a picture. */
const UPSCALE_FACTOR = 2;
/** The least growth that is worth its price. */
const LEAST_GAIN = 1.2;

/** Whether a picture with this longer side comes back larger. Large ones are made smaller before they are sent. */
export const isWorthUpscaling = (side: number) =>
  UPSCALE_FACTOR * Math.min(side, MAX_OUTPUT_LONG_SIDE) >= LEAST_GAIN * side;

/** Tells how much of the picture is lost if a service gets it smaller. */
export function useSizeLoss() {
  const side = useEdit(({ naturalSize, snapshot }) => {
    const { width, height } = fullSizeOf(naturalSize, snapshot, aiToolInputCrop(snapshot));
    return Math.max(width, height);
  });
  return side > LONGEST_SENT_SIDE
    ? `The picture shrinks from ${side} to ${LONGEST_SENT_SIDE} pixels.`
    : undefined;
}

/** Renders the picture with all edits, as a service gets it. */
export function renderToolInput(editor: Editor, tool: AiToolId) {
  const { imageUrl, snapshot } = editor.session.store.getState();
  return renderEditedCrop({
    imageUrl,
    snapshot,
    crop: aiToolInputCrop(snapshot),
    shownSize: editor.view.getState().displaySize,
    longestSide: tool === 'upscale' ? MAX_OUTPUT_LONG_SIDE : LONGEST_SENT_SIDE,
  });
}

interface Preparation {
  tool: AiToolId;
  isNeeded?: boolean;
  /** Called with the rendered picture, and with undefined once it is out of date. */
  onChange(input: ToolInput | undefined): void;
  failure: string;
}

/** Keeps the rendered picture ready for sending, and renders it again after each edit. */
export function useToolInput({ tool, isNeeded = true, onChange, failure }: Preparation) {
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
    let url = '';
    async function prepare() {
      const file = await renderToolInput(editor, tool);
      if (!isWanted) return;
      url = URL.createObjectURL(file);
      const { naturalWidth: width, naturalHeight: height } = await loadEditImage(url);
      if (isWanted) report({ file, url, size: { width, height } });
    }
    if (source) prepare().catch((error) => isWanted && fail(error));
    return () => {
      isWanted = false;
      report(undefined);
      URL.revokeObjectURL(url);
    };
  }, [editor, tool, isNeeded, source, snapshot]);
}
