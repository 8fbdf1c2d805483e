/*
 * Rewrites the body of a chat request in three steps: the reasoning level is put into OpenRouter's
 * format, Flash models get the level of the run, and bare base64 pictures become data URLs. Each
 * step takes the result of the one before and copies only what it changes, so the caller's body is
 * never modified and an unchanged one can be recognized by identity.
 */
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { isBase64 } from '../../utils/data-url.ts';
import {
  isFlashModel,
  isOpenRouterModel,
  isReasoningLevelChosen,
  type ManagedModelOptions,
  modelNameOf,
  normalizeNewAgentModelOptions,
} from './model-options.ts';

/** Adjusts a request's body for its model. The same object is returned when nothing changes. */
export function normalizeManagedChatRequestBody(body: Fields, options: ManagedModelOptions = {}) {
  // This must run before the Flash step. It removes `reasoning_effort`, and the Flash step then
  // replaces whatever `reasoning` was made from it.
  const routed = isOpenRouterModel(String(body.model)) ? withRoutedReasoning(body) : body;
  const flash = isFlashModel(body.model) ? withFlashReasoning(routed, options) : routed;
  return withPictureTypes(flash);
}

/**
 * The reasoning level in OpenRouter's format. Without `exclude: false` the reasoning would be
 * hidden.
 */
const reasoningOf = (effort: string) => ({ effort, exclude: false });

/**
 * `reasoning_effort` is dropped whenever it is a string, even if no level takes its place. A
 * `reasoning` that the body already has wins over it.
 */
function withRoutedReasoning(body: Fields) {
  const { reasoning_effort: level, ...rest } = body;
  if (typeof level !== 'string') return body;
  return rest.reasoning || !isReasoningLevelChosen(level)
    ? rest
    : { ...rest, reasoning: reasoningOf(level) };
}

/**
 * The level comes from the options, with the body's model as the name if the options have none.
 * The body's own level is only compared, to avoid a needless copy.
 */
function withFlashReasoning(body: Fields, options: ManagedModelOptions) {
  const modelName = modelNameOf(options) || String(body.model);
  const { reasoning: level } = normalizeNewAgentModelOptions({ ...options, modelName });
  const { effort, exclude } = fieldsOf(body.reasoning);
  if (!isReasoningLevelChosen(level) || (effort === level && exclude === false)) return body;
  return { ...body, reasoning: reasoningOf(level) };
}

function withPictureTypes(body: Fields) {
  if (!Array.isArray(body.messages)) return body;
  const messages = mapChanged(body.messages, (message: Fields) => {
    if (!Array.isArray(message?.content)) return message;
    // Identity is passed up through both levels: one changed part renews its content list, its
    // message and the message list, while the other messages stay the same objects.
    const content = mapChanged(message.content, withPictureType);
    return content === message.content ? message : { ...message, content };
  });
  return messages === body.messages ? body : { ...body, messages };
}

function withPictureType(part: Fields) {
  const picture = part?.type === 'image_url' ? fieldsOf(part.image_url) : {};
  const data = typeof picture.url === 'string' ? picture.url.trim() : '';
  // Ordinary short words can also be valid base64, so text below the limit is left alone. A web
  // address fails the second check because of its colon.
  if (data.length < SHORTEST_BARE_PICTURE || !isBase64(data)) return part;
  // The first bytes of a picture file are fixed for its format, so their base64 text is too. An
  // unknown beginning is sent as PNG.
  const type = typesByBeginning.find(([beginning]) => data.startsWith(beginning))?.[1];
  const url = `data:${type ?? 'image/png'};base64,${data}`;
  return { ...part, image_url: { ...picture, url } };
}

const SHORTEST_BARE_PICTURE = 100;
const typesByBeginning = [
  ['iVBORw0KGgo', 'image/png'],
  ['/9j/', 'image/jpeg'],
  ['UklGR', 'image/webp'],
  ['R0lGOD', 'image/gif'],
] as const;

/** Maps a list, and returns the same list when no item changes. */
function mapChanged<Item>(items: Item[], change: (item: Item) => Item) {
  const changed = items.map(change);
  return changed.some((item, index) => item !== items[index]) ? changed : items;
}
