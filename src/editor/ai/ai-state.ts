import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { type Editor, perEditor, useEditor } from '../editor-context.tsx';
import { aspectToRatioPair, type CropAspect } from '../model/crop-rect.ts';
import type { Size } from '../model/geometry.ts';

export const DEFAULT_OUTPAINT_PROMPT =
  'Extend this image naturally, preserving subject, lighting, style, and perspective.';

/** The picture as it is sent to a service. */
export interface ToolInput {
  file: Blob;
  /** The address at which the window shows the file. It works only as long as the preview is there. */
  url: string;
  size: Size;
}

interface AiState {
  outpaintAspect: CropAspect;
  outpaintPrompt: string;
  outpaintPreview?: ToolInput;
  upscalePreview?: ToolInput;
  /** For each upscaled picture, the picture before its first upscaling. */
  originals: ReadonlyMap<string, string>;
  /** The upscaled pictures, and those made from them. They keep the size that was paid for. */
  upscaled: ReadonlySet<string>;
}

export const OUTPAINT_SETTINGS = {
  outpaintAspect: '16:9',
  outpaintPrompt: DEFAULT_OUTPAINT_PROMPT,
} as const;

/** The difference between two shapes that is only due to rounding: some services make 21:9 as 1548 × 672. */
const SAME_SHAPE = 0.02;

/** Whether the chosen shape adds something to the picture. Otherwise the same one would be paid for. */
export function extendsPicture({ outpaintAspect, outpaintPreview }: AiState) {
  if (!outpaintPreview) return false;
  const { width, height } = outpaintPreview.size;
  const [across, down] = aspectToRatioPair(outpaintAspect, outpaintPreview.size);
  return Math.abs(Math.log((across * height) / (down * width))) > SAME_SHAPE;
}

/** The settings and previews of the tools that use a service. They are not part of the undo steps. */
export const aiStateOf = perEditor(({ session, view }: Editor) => {
  const store = createStore<AiState>(() => ({
    ...OUTPAINT_SETTINGS,
    originals: new Map(),
    upscaled: new Set(),
  }));
  const shape = () => {
    const { outpaintAspect, outpaintPreview } = store.getState();
    const { naturalSize } = session.store.getState();
    const [width, height] = aspectToRatioPair(outpaintAspect, outpaintPreview?.size ?? naturalSize);
    view.change({ extendedRatio: { width, height } });
  };
  shape();
  store.subscribe((state, before) => {
    const isSame = (['outpaintAspect', 'outpaintPreview'] as const).every(
      (field) => state[field] === before[field],
    );
    if (!isSame) shape();
  });
  return store;
});

export const useAi = <Selected>(select: (state: AiState) => Selected) =>
  useStore(aiStateOf(useEditor()), select);

export const isUpscaled = (editor: Editor) =>
  aiStateOf(editor).getState().upscaled.has(editor.session.store.getState().imageUrl);
