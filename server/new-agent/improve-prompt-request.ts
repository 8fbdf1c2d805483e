/*
 * Turns the untrusted body of a prompt request into a checked `PromptRequest`, and compares a
 * prompt with its previous improved version. Each reader takes unknown values and either returns
 * clean fields or throws through `refuse`. The prompt, the inputs and the catalog are refused when
 * they exceed their limits, whereas short text fields are just cut.
 */
import { invalidRequest } from '../../shared/failure.ts';
import { type Fields, fieldsOf, listOf, textOf } from '../../shared/fields.ts';

const LONGEST_PROMPT = 20_000;
/**
 * Counted in characters of the address, which may be a whole data URL. Here it limits each input
 * by itself; the caller that loads sounds applies it to their sum.
 */
export const LARGEST_INPUTS = 32_000_000;
const MOST_INPUTS = 8;
const MOST_MODELS = 120;

const VARIANTS: Record<string, readonly string[]> = {
  image: ['text-to-image', 'image-to-image', 'multi-image'],
  video: [
    'text-to-video',
    'image-to-video',
    'frame-to-frame',
    'reference',
    'motion-control',
    'extend',
    'video-edit',
  ],
};

export interface PromptRequest {
  prompt: string;
  previousImprovedPrompt: string;
  mode: 'improve' | 'adjust-model';
  nodeType: string;
  nodeVariant: string;
  currentModelId: string;
  catalog: { id: string; name: string; provider: string }[];
  inputs: { kind: 'image' | 'video' | 'audio'; url: string }[];
}

/**
 * The return type `never` lets it stand where a value is expected, as in the last line of
 * `readCatalog`.
 */
const refuse = (message: string): never => {
  throw invalidRequest(message);
};

const cut = (value: unknown, length: number) => textOf(value).slice(0, length);

/** Checks a request for a better prompt. Throws for the first invalid field. */
export function readPromptRequest(body: unknown): PromptRequest {
  const given = fieldsOf(body);
  const prompt = textOf(given.prompt);
  if (prompt.length > LONGEST_PROMPT) refuse('Prompt is too long.');
  const inputs = readInputs(given.inputs);
  if (!prompt && inputs.length === 0) refuse('Add a prompt or a media input first.');
  const mode = cut(given.mode, 20);
  const nodeType = cut(given.nodeType, 20);
  const nodeVariant = cut(given.nodeVariant, 100);
  // `Object.hasOwn` keeps inherited names such as `constructor` from being looked up as node
  // types.
  const isKnown = Object.hasOwn(VARIANTS, nodeType) && VARIANTS[nodeType]?.includes(nodeVariant);
  if ((mode !== 'improve' && mode !== 'adjust-model') || !isKnown) {
    refuse('Invalid node type or variant.');
  }
  // The cast of `mode` is sound because other values were refused above; the compiler can't follow
  // that through `isKnown`.
  return {
    prompt,
    inputs,
    nodeType,
    nodeVariant,
    mode: mode as PromptRequest['mode'],
    previousImprovedPrompt: cut(given.previousImprovedPrompt, LONGEST_PROMPT),
    currentModelId: cut(given.currentModelId, 200),
    catalog: readCatalog(given.availableModels),
  };
}

function readInputs(given: unknown): PromptRequest['inputs'] {
  const inputs = listOf(given);
  if (inputs.length > MOST_INPUTS) refuse('Use at most 8 input files.');
  return inputs.map(fieldsOf).map(({ kind, url }) => {
    if (kind !== 'image' && kind !== 'video' && kind !== 'audio') {
      return refuse('Only image, video, and audio inputs can be analyzed.');
    }
    const address = textOf(url);
    if (!address || address.length > LARGEST_INPUTS) {
      refuse('An input file is missing or too large.');
    }
    return { kind, url: address };
  });
}

/**
 * Rows without an ID are dropped, and of rows with the same ID the first one stays. The limit
 * counts the rows as given, so 121 rows are refused even if many are duplicates.
 */
function readCatalog(given: unknown) {
  const models: Fields[] = Array.isArray(given) ? given.map(fieldsOf) : [];
  const named = models
    .map(({ id, name, provider }) => ({
      id: cut(id, 200),
      name: cut(name, 200),
      provider: cut(provider, 100),
    }))
    .filter(({ id }) => id);
  const catalog = named.filter(({ id }, at) => named.findIndex((model) => model.id === id) === at);
  const isTooMuch = models.length > MOST_MODELS;
  return isTooMuch || catalog.length === 0 ? refuse('Available models are required.') : catalog;
}

/**
 * The lines that the user has added to and removed from the last improved prompt; undefined without
 * changes.
 */
export function summarizePromptRevision(previous: string, current: string) {
  const [before, now] = [cut(previous, LONGEST_PROMPT), cut(current, LONGEST_PROMPT)];
  if (!before || before === now) return undefined;
  const linesOf = (text: string) =>
    text
      .split(/[\r\n]+/)
      .map((line) => line.trim())
      .filter(Boolean);
  // Lines are compared as a whole and without regard to their place. From `One`, `Two` to `Two`,
  // `Three`, `Three` is added and `One` removed; a line that merely moved appears in neither list.
  const [old, fresh] = [linesOf(before), linesOf(now)];
  return {
    previous: before,
    current: now,
    added: fresh.filter((line) => !old.includes(line)),
    removed: old.filter((line) => !fresh.includes(line)),
  };
}
