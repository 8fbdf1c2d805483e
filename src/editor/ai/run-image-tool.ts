import { messageOf } from '../../../shared/failure.ts';
import { getSignInIdToken } from '../../session/index.ts';
import { speak } from '../../ui/spoken-news.tsx';
import type { Editor } from '../editor-context.tsx';
import {
  aspectToRatioPair,
  type CropAspect,
  FULL_CROP_RECT,
  parseFixedAspect,
  rectsNearlyEqual,
  reducedAspectString,
} from '../model/crop-rect.ts';
import { toDataUrl } from '../model/edit-image.ts';
import type { AiToolId } from '../model/edit-session.ts';
import type { Size } from '../model/geometry.ts';
import { type CropRegion, createEditSnapshot, type EditSnapshot } from '../model/snapshot.ts';
import { aiStateOf, DEFAULT_OUTPAINT_PROMPT } from './ai-state.ts';
import { requestPicture, type Wish } from './request-picture.ts';
import { renderToolInput } from './tool-input.ts';

/** Sends the edited picture to a service and goes on with the result. That is one undo step. */
export async function runImageTool(editor: Editor, tool: AiToolId) {
  const { session } = editor;
  const { getState, setState } = session.store;
  session.settleGesture();
  const { busyWith, usedAiTransforms, snapshot, imageUrl } = getState();
  if (busyWith || usedAiTransforms.includes(tool)) return;
  setState({ busyWith: tool, error: '' });
  try {
    const idToken = await getSignInIdToken();
    if (!idToken) throw new Error('Sign in is required to use AI image tools.');
    const ai = aiStateOf(editor);
    const { outpaintAspect, outpaintPreview, originals, upscaled } = ai.getState();
    const file =
      (tool === 'outpaint' && outpaintPreview?.file) || (await renderToolInput(editor, tool));
    const input = await toDataUrl(file);
    const result = await requestPicture(editor, tool, wishFor(editor, tool, input), idToken);

    // The preview shows the old picture, which another press on the button would send.
    ai.setState({ outpaintPreview: undefined });
    if (tool === 'upscale' || upscaled.has(imageUrl)) {
      ai.setState({ upscaled: new Set(upscaled).add(result) });
    }
    const size = tool === 'outpaint' && outpaintPreview?.size;
    const crops = snapshot.crops.map((crop) =>
      size ? onExtended(crop, size, outpaintAspect) : crop,
    );
    session.replaceImage(result, cleanSnapshot(crops), tool, snapshot);
    if (tool === 'upscale') {
      const original = originals.get(imageUrl) ?? input;
      ai.setState({ originals: new Map(originals).set(result, original) });
    }
    speak('The picture is ready');
  } catch (error) {
    console.error(`[AI Image Tool] ${tool} failed`, error);
    setState({ error: messageOf(error) || 'AI image edit failed.' });
  } finally {
    setState({ busyWith: undefined });
  }
}

function wishFor(editor: Editor, tool: AiToolId, imageDataUrl: string): Wish {
  if (tool !== 'outpaint') return { imageDataUrl };
  const { outpaintAspect, outpaintPreview, outpaintPrompt } = aiStateOf(editor).getState();
  const { size = { width: 1, height: 1 } } = outpaintPreview ?? {};
  return {
    imageDataUrl,
    targetAspectRatio: reducedAspectString(outpaintAspect, size),
    prompt: outpaintPrompt.trim() || DEFAULT_OUTPAINT_PROMPT,
  };
}

/**
 * The edits that are left for the new picture. It contains all others already; only several crops are
 * still to be cut out.
 */
function cleanSnapshot(crops: readonly CropRegion[]): EditSnapshot {
  const snapshot = createEditSnapshot();
  return crops.length > 1 ? { ...snapshot, crops } : snapshot;
}

/**
 * The crop on the picture after it was extended: around the same part, and in the same shape. One of the
 * whole picture grows with it.
 */
function onExtended(crop: CropRegion, size: Size, extendedAspect: CropAspect): CropRegion {
  if (!parseFixedAspect(crop.aspect) && rectsNearlyEqual(crop.rect, FULL_CROP_RECT)) return crop;
  const [across, down] = aspectToRatioPair(extendedAspect, size);
  const growth = (across * size.height) / (down * size.width);
  const width = Math.min(1, 1 / growth);
  const height = Math.min(1, growth);
  const { x, y, ...rect } = crop.rect;
  return {
    ...crop,
    // The shape of the whole picture is another one now.
    aspect: crop.aspect === 'original' ? 'free' : crop.aspect,
    rect: {
      x: (1 - width) / 2 + x * width,
      y: (1 - height) / 2 + y * height,
      width: rect.width * width,
      height: rect.height * height,
    },
  };
}
