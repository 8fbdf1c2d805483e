import { Failure } from '../../../shared/failure.ts';
import { fieldsOf, listOf } from '../../../shared/fields.ts';
import { sendPaidGoogleRequest } from './google-api.ts';

const MODEL = 'gemini-3-flash-preview';
const LONGEST_ANSWER_MS = 2 * 60_000;

type QuestionPart = { text: string } | { inlineData: { mimeType: string; data: string } };

/** Asks Gemini a question and returns the parts of its text answer. */
export async function askGeminiForText(parts: QuestionPart[]): Promise<string[]> {
  // Read with each request, so that a newly saved key works at once.
  const apiKey = process.env.GEMINI_API_KEY;
  if (!apiKey) throw new Failure('Gemini API key not configured');
  const { candidates } = await sendPaidGoogleRequest(`/v1beta/models/${MODEL}:generateContent`, {
    apiKey,
    body: { contents: [{ role: 'user', parts }] },
    failure: 'Gemini request failed',
    signal: AbortSignal.timeout(LONGEST_ANSWER_MS),
  });
  const { parts: answer } = fieldsOf(fieldsOf(listOf(candidates)[0]).content);
  return listOf(answer).map((part) => String(fieldsOf(part).text ?? ''));
}
