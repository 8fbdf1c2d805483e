/*
 * Reads an interaction for its error text and its clip. Both searches take only steps of type
 * `model_output`, so a source clip listed among the input steps is never taken for the result.
 */
import { type Fields, fieldsOf, listOf, textOf } from '../fields.ts';
import { errorTextOf } from './answers.ts';

const outputSteps = ({ steps }: Fields) =>
  listOf(steps)
    .map(fieldsOf)
    .filter(({ type }) => type === 'model_output');

/** The first error message in an interaction. */
export function interactionErrorMessage(interaction: Fields) {
  for (const part of [interaction, ...outputSteps(interaction)]) {
    const text = errorTextOf(part);
    if (text) return text;
  }
  return undefined;
}

/** The first clip in the output of the model, at any depth. */
export function interactionOutputVideo(interaction: Fields) {
  for (const { content } of outputSteps(interaction)) {
    const video = findVideo(content);
    if (video) return video;
  }
  return undefined;
}

function findVideo(value: unknown): Fields | undefined {
  if (!value || typeof value !== 'object') return undefined;
  const part = value as Fields;
  // The type matches in any case, as in `VIDEO`. A video part with neither data nor uri doesn't
  // end the search, which goes on into its own values.
  if (textOf(part.type).toLowerCase() === 'video' && (part.data || part.uri)) return part;
  for (const inner of Object.values(part)) {
    const video = findVideo(inner);
    if (video) return video;
  }
  return undefined;
}
