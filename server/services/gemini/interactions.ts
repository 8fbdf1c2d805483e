import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { askGoogle, googleApiAddress, payGoogle } from './google-api.ts';
import { type GoogleCall, soonWithin } from './time-limit.ts';

const INTERACTIONS = '/v1beta/interactions';

/** Sends the one request that costs money. Its answer is the finished work. */
export async function postGeminiInteraction(
  { apiKey, deadline }: GoogleCall,
  body: object,
  requestSummary: object,
) {
  const { answer } = await payGoogle(googleApiAddress(INTERACTIONS), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'x-goog-api-key': apiKey },
    body: JSON.stringify(body),
    signal: deadline,
    failure: 'Gemini Interactions request failed',
    requestSummary,
  });
  return answer;
}

export async function readGeminiInteraction(
  { apiKey, deadline }: GoogleCall,
  interactionId: string,
) {
  const path = `${INTERACTIONS}/${encodeURIComponent(interactionId)}`;
  const { answer } = await askGoogle(googleApiAddress(path), {
    headers: { 'x-goog-api-key': apiKey },
    signal: soonWithin(deadline),
    failure: 'Gemini interaction retrieval failed',
    requestSummary: { interactionId },
  });
  return answer;
}

const listOf = (value: unknown) => (Array.isArray(value) ? value.map(fieldsOf) : []);

/** The first picture or video of an answer: its base64 `data` or its `uri`. */
export function extractInteractionMedia(
  interaction: Fields,
  mediaType: 'image' | 'video',
): Fields | undefined {
  const direct =
    interaction[`output_${mediaType}`] ??
    interaction[mediaType === 'video' ? 'outputVideo' : 'outputImage'];
  if (direct) return fieldsOf(direct);
  const steps = listOf(interaction.steps).flatMap(({ content }) => listOf(content));
  return [...listOf(interaction.outputs), ...steps].find(
    ({ type, mime_type, mimeType }) =>
      type === mediaType || String(mime_type ?? mimeType).startsWith(`${mediaType}/`),
  );
}
