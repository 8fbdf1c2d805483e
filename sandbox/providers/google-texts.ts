/*
 * Answers `generateContent` questions without a model, after checking the body against a strict
 * schema. Fields that the schema doesn't list are refused, so a malformed question fails here with
 * a 400.
 */
import { z } from 'zod';
import { modelNotFound } from '../gateway/google-requests.ts';
import { Refusal } from '../http/call.ts';

const MODELS = ['gemini-3-flash-preview'];

const part = z.union([
  z.strictObject({ text: z.string().min(1) }),
  z.strictObject({
    inlineData: z.strictObject({
      mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp', 'image/heic', 'image/heif']),
      data: z.base64().min(1),
    }),
  }),
]);

const question = z.strictObject({
  contents: z
    .array(z.strictObject({ role: z.enum(['user', 'model']), parts: z.array(part).min(1) }))
    .min(1),
});

/** Answers a text question by repeating its last line. */
export function answerTextQuestion(model: string, method: string, body: unknown) {
  if (method !== 'generateContent' || !MODELS.includes(model)) throw modelNotFound(model, method);
  const { success, data, error } = question.safeParse(body);
  if (!success) {
    // Only the first problem is reported, with its place as a dotted path such as
    // "contents.0.parts".
    const [{ path, message } = { path: [], message: '' }] = error.issues;
    throw new Refusal(400, `Invalid value at '${path.join('.')}': ${message}`);
  }
  const parts = data.contents.flatMap((content) => content.parts);
  const lines = parts.flatMap((one) => ('text' in one ? one.text.trim().split('\n') : []));
  // Removes a list number from the last line, so "1. Blue" followed by "2. Red" is answered with
  // "Sandbox: Red".
  const text = `Sandbox: ${lines.at(-1)?.replace(/^\d+\. /, '')}`;
  return { candidates: [{ content: { role: 'model', parts: [{ text }] }, finishReason: 'STOP' }] };
}
