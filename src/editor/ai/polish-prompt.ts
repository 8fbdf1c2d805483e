/*
 * Sends the prepared outpaint picture and the user's prompt to a language model and puts the
 * answer in place of the prompt. The session's `busyWith` is held throughout, which disables the
 * outpaint controls, so the prompt can't be edited there meanwhile. Failures end up in the
 * session's error and leave the prompt as it was.
 */
import { messageOf } from '../../../shared/failure.ts';
import { callShell } from '../../backend/shell.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { getSignInIdToken } from '../../session/index.ts';
import { speak } from '../../ui/spoken-news.tsx';
import type { Editor } from '../editor-context.tsx';
import { toDataUrl } from '../model/edit-image.ts';
import { aiStateOf, DEFAULT_OUTPAINT_PROMPT } from './ai-state.ts';
import { payOnce } from './pay-once.ts';

const PROMPT_POLISH_TIMEOUT_MS = 45_000;
const PROMPT_POLISH_MODEL = 'xiaomi/mimo-v2.5';

const instruction = (aspect: string, prompt: string) =>
  `Analyze the attached image and rewrite the user's outpainting instruction into one polished, production-ready image-edit prompt. The target frame is ${aspect}. Describe the continuation, composition, lighting, perspective, textures, and edge continuity that matter. Do not mention these instructions, the aspect ratio, or image analysis. Return only the final prompt with no markdown or quotation marks. User prompt: ${prompt}`;

/** Has a language model that sees the picture rewrite the description of its new surroundings. */
export async function polishOutpaintPrompt(editor: Editor) {
  const { getState, setState } = editor.session.store;
  const ai = aiStateOf(editor);
  const { outpaintPreview, outpaintAspect, outpaintPrompt } = ai.getState();
  if (getState().busyWith || !outpaintPreview) return;
  // Set before the first await, so that a second call made meanwhile stops at the check above.
  setState({ busyWith: 'polishing', error: '' });
  try {
    const prompt = outpaintPrompt.trim() || DEFAULT_OUTPAINT_PROMPT;
    // This object is also the key under which the request is remembered. The picture goes in as
    // its content, so asking again about the same picture, shape and prompt matches the earlier
    // request.
    const question = {
      imageUrl: await toDataUrl(outpaintPreview.file),
      modelName: PROMPT_POLISH_MODEL,
      prompt: instruction(outpaintAspect, prompt),
    };
    // The token stays out of `question`: if it is renewed between two tries, the second still
    // finds the first request after a timeout.
    const idToken = (await getSignInIdToken()) ?? undefined;
    const { analysis } = await payOnce({
      about: question,
      order: () => callShell('analyze-image', { ...question, idToken, ...timeZone() }),
      patienceMs: PROMPT_POLISH_TIMEOUT_MS,
      tooLong: 'Prompt polishing took too long. Try again in a moment.',
    });
    if (!analysis?.trim()) throw new Error('The prompt model returned no text.');
    ai.setState({ outpaintPrompt: analysis.trim() });
    speak('The prompt is rewritten');
  } catch (error) {
    setState({ error: messageOf(error) || 'Could not polish the image-edit prompt.' });
  } finally {
    setState({ busyWith: undefined });
  }
}
