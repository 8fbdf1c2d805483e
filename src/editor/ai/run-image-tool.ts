import { messageOf } from '../../../shared/failure.ts';
import { getSignInIdToken } from '../../session/index.ts';
import { showNote } from '../../ui/alerts.tsx';
import type { Editor } from '../editor-context.tsx';
import { reducedAspectString } from '../model/crop-rect.ts';
import { loadEditImage } from '../model/edit-image.ts';
import type { AiToolId } from '../model/edit-session.ts';
import { createEditSnapshot, type EditSnapshot } from '../model/snapshot.ts';
import { aiStateOf, DEFAULT_OUTPAINT_PROMPT } from './ai-state.ts';
import { callImageTool } from './image-tools.ts';
import { renderToolInput } from './tool-input.ts';
import { withTimeout } from './with-timeout.ts';

export const IMAGE_TOOL_TIMEOUT_MS = 120_000;
const NO_IMAGE = 'The image operation returned an invalid image.';
const CAME_LATE = 'The picture came after all. You find it in the history.';

/** Has a service go on from the edited picture. What comes of it is one step of the edit. */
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
    const { outpaintPreview, originals } = ai.getState();
    const input = (tool === 'outpaint' && outpaintPreview?.url) || (await renderToolInput(editor));
    const result = await awaitPicture(
      editor,
      order(editor, tool, { imageDataUrl: input, idToken }),
    );

    // It is of the picture before: pressed at once again, the button would send that.
    ai.setState({ outpaintPreview: undefined });
    session.replaceImage(result, cleanSnapshot(snapshot), tool, snapshot);
    if (tool === 'upscale') {
      const original = originals.get(imageUrl) ?? input;
      ai.setState({ originals: new Map(originals).set(result, original) });
    }
  } catch (error) {
    console.error(`[AI Image Tool] ${tool} failed`, error);
    setState({ error: messageOf(error) || 'AI image edit failed.' });
  } finally {
    setState({ busyWith: undefined });
  }
}

function order(editor: Editor, tool: AiToolId, request: { imageDataUrl: string; idToken: string }) {
  if (tool !== 'outpaint') return callImageTool(tool, request);
  const { outpaintAspect, outpaintPreview, outpaintPrompt } = aiStateOf(editor).getState();
  const { size = { width: 1, height: 1 } } = outpaintPreview ?? {};
  return callImageTool(tool, {
    ...request,
    targetAspectRatio: reducedAspectString(outpaintAspect, size),
    prompt: outpaintPrompt.trim() || DEFAULT_OUTPAINT_PROMPT,
  });
}

/** Whoever gave up waiting would order the same again, and pay for it, without a word of what came. */
async function awaitPicture(
  { session }: Editor,
  pending: ReturnType<typeof callImageTool>,
): Promise<string> {
  const message = 'The image operation took too long. Try again in a moment.';
  let isAwaited = true;
  pending.then(
    () => {
      if (isAwaited) return;
      session.store.setState({ error: CAME_LATE });
      showNote(CAME_LATE);
    },
    () => {},
  );
  try {
    const { imageDataUrl } = await withTimeout(pending, IMAGE_TOOL_TIMEOUT_MS, message);
    if (!imageDataUrl?.startsWith('data:image/')) throw new Error(NO_IMAGE);
    await loadEditImage(imageDataUrl).catch((cause) => {
      throw new Error(NO_IMAGE, { cause });
    });
    return imageDataUrl;
  } finally {
    isAwaited = false;
  }
}

/** Everything is part of the new picture; only several crops are still to be cut out of it. */
function cleanSnapshot({ crops }: EditSnapshot): EditSnapshot {
  const snapshot = createEditSnapshot();
  return crops.length > 1 ? { ...snapshot, crops } : snapshot;
}
