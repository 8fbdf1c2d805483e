/** Providers as lists of models name them. */
const PROVIDER_LABELS = new Map([
  ['morlavex', 'Morlavex'],
  ['openai', 'OpenAI'],
  ['google', 'Google'],
  ['google-vertex', 'Google Vertex'],
  ['kling', 'Kling AI'],
  ['kie', 'Kie'],
  ['fal', 'Fal AI'],
  ['xai', 'xAI'],
  ['runware', 'Runware'],
  ['openrouter', 'OpenRouter'],
  ['pika', 'Pika API'],
]);

/**
 * An id without a label is made readable: "my-new_provider" becomes "My New Provider". Only first
 * letters change, so capitals within a word stay as they are.
 */
export const labelOfProvider = (id: string) =>
  PROVIDER_LABELS.get(id) ??
  id.replace(/[-_]/g, ' ').replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());
