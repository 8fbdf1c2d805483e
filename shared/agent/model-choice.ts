import { type Fields, fieldsOf, listOf, textOf } from '../fields.ts';
import { MORLAVEX_PROVIDER_ID } from '../morlavex-managed-models.ts';
import { findOptionIgnoringCase, nearestNumber } from '../options.ts';

/** A model from the canvas's list of capabilities. */
type OfferedModel = Fields & { id: string };

export const readOfferedModels = (models: unknown) =>
  listOf(models)
    .map(fieldsOf)
    .filter((model): model is OfferedModel => Boolean(textOf(model.id)));

export function findModel(models: readonly OfferedModel[], id: unknown) {
  const wanted = textOf(id).toLowerCase();
  return (
    models.find((model) => model.id === id) ??
    models.find((model) => wanted && [model.id, ...aliasesOf(model)].some(isWanted))
  );

  function isWanted(name: string) {
    return name.toLowerCase() === wanted;
  }
}

/**
 * The id under which the model is ordered. With a key of one's own, another name of a clip's model
 * stands for a variant of it, such as its fast mode.
 */
export function nameToOrder(model: OfferedModel, asked: unknown) {
  const wanted = textOf(asked).toLowerCase();
  const mayBeVariant = model.kind === 'video' && model.provider !== MORLAVEX_PROVIDER_ID;
  const variant = aliasesOf(model).find((alias) => mayBeVariant && alias.toLowerCase() === wanted);
  return variant ?? model.id;
}

const textsOf = (value: unknown) => listOf(value).filter((item) => typeof item === 'string');
const aliasesOf = ({ aliases }: OfferedModel) => textsOf(aliases);

/**
 * Words of a prompt, the words in model names that suit them, and the points that such a match
 * adds.
 */
const HINTS: readonly (readonly [asked: string[], fitting: string[], points: number])[] = [
  [['edit', 'restyle', 'inpaint'], ['edit', 'image'], 2],
  [['reference', 'character', 'product', 'style'], ['omni', 'reference', 'seedance', 'kling'], 2],
  [['fast', 'quick', 'draft'], ['fast', 'lite', 'draft', 'flash'], 1],
];

/** The model that suits a prompt best. The earlier one in the list wins a tie. */
export function pickDefaultModel(models: readonly OfferedModel[], prompt: string) {
  const text = prompt.toLowerCase();
  // Prefer models that work from text alone, since nothing is connected to the node yet.
  const fromWords = models.filter(({ supportsTextToVideo }) => supportsTextToVideo !== false);
  let best: { model: OfferedModel; score: number } | undefined;
  for (const model of fromWords.length > 0 ? fromWords : models) {
    const score = scoreModel(model, text);
    if (!best || score > best.score) best = { model, score };
  }
  return best?.model;
}

function scoreModel(model: OfferedModel, text: string) {
  const names = [model.id, model.name, ...aliasesOf(model)].join(' ').toLowerCase();
  const isNamed = names.split(/[^a-z0-9]+/).some((word) => word.length > 3 && text.includes(word));
  const hints = HINTS.filter(
    ([asked, fitting]) =>
      asked.some((word) => text.includes(word)) && fitting.some((word) => names.includes(word)),
  );
  const points = hints.reduce((sum, [, , more]) => sum + more, 0);
  return (model.recommended ? 8 : 0) + (isNamed ? 4 : 0) + points;
}

/** The offered length that is nearest to the wanted one; undefined when the model lists none. */
export function snapDuration(value: unknown, durations: unknown) {
  const offered = listOf(durations).filter((item) => typeof item === 'number');
  return Number.isFinite(value) ? nearestNumber(value as number, offered) : undefined;
}

/**
 * The offered option that equals the wanted one apart from its case; undefined when there is none.
 */
export const snapOption = (value: unknown, options: unknown) =>
  findOptionIgnoringCase(value, textsOf(options));
