import { cutText } from './cut-text.ts';
import { fieldsOf, textOf } from './fields.ts';

const TITLE_MAX_WORDS = 5;
const TITLE_MAX_CHARS = 36;
/** After this many meaningful words a title ends before the next preposition or article. */
const ENOUGH_CONTENT_WORDS = 3;

const FILLER_WORDS = ['a', 'an', 'the', 'of', 'and', 'or'];
const PREPOSITIONS = [
  'in',
  'on',
  'at',
  'with',
  'from',
  'for',
  'during',
  'against',
  'under',
  'over',
  'beside',
  'near',
  'into',
  'onto',
  'across',
];
const SMALL_WORDS = new Set([...FILLER_WORDS, ...PREPOSITIONS]);

const STYLE_WORDS =
  'cinematic|photorealistic|hyperrealistic|ultra[- ]realistic|ultra[- ]detailed|highly detailed|detailed|beautiful|stunning|dramatic|epic';
const MEDIUM_WORDS =
  'portrait|photograph|photo|image|picture|shot|scene|view|illustration|painting|render|artwork|concept art';
/**
 * Words at the start of a prompt that say how a picture is made, such as "A cinematic photo of ".
 */
const PROMPT_PREFIX = new RegExp(
  `^(?:(?:an?|the)\\s+)?(?:(?:${STYLE_WORDS})\\s+)*(?:(?:${MEDIUM_WORDS})\\s+of\\s+)?`,
  'i',
);
const LEADING_ARTICLE = /^(?:an?|the)\s+/i;
const TRAILING_MARKS = /[,:;]+$/;

const NODE_IDS = [/^[0-9a-f]{8}-[0-9a-f-]{27,}$/i, /^agent-[a-z0-9-]+-[0-9a-f]{8}$/i];
const PLACEHOLDER = /^(?:untitled|node|tool|run|queue|project)(?:[-_ ][a-z0-9_-]+)?$/i;

export const looksLikeNodeId = (text: string) => NODE_IDS.some((pattern) => pattern.test(text));

/** Whether a title is an id or a placeholder, which means nothing to a person. */
export function looksLikeInternalNodeTitle(value: unknown): boolean {
  const text = textOf(value);
  return !text || looksLikeNodeId(text) || PLACEHOLDER.test(text);
}

export const compactNodeText = (value: unknown) => textOf(value).replace(/\s+/g, ' ');

export function titleFromPrompt(prompt: unknown): string {
  const whole = compactNodeText(prompt);
  // Split before line breaks are replaced by spaces, since they end a sentence too.
  const [sentence = ''] = textOf(prompt).split(/[.!?\r\n]/, 1);
  const subject = (compactNodeText(sentence) || whole)
    .replace(PROMPT_PREFIX, '')
    .replace(LEADING_ARTICLE, '')
    .trim();
  const title = shorten(firstWords((subject || whole).replace(TRAILING_MARKS, '')));
  if (looksLikeInternalNodeTitle(title)) return '';
  return title.charAt(0).toUpperCase() + title.slice(1);
}

function firstWords(text: string) {
  const kept: string[] = [];
  let contentWords = 0;
  for (const word of text.split(' ')) {
    const plain = word.toLowerCase().replace(/[^\p{L}\p{N}'-]/gu, '');
    const isSmall = SMALL_WORDS.has(plain);
    if (contentWords >= ENOUGH_CONTENT_WORDS && isSmall) break;
    kept.push(word);
    if (plain && !isSmall) contentWords += 1;
    if (kept.length === TITLE_MAX_WORDS) break;
  }
  return kept.join(' ');
}

const shorten = (text: string) =>
  (text.length > TITLE_MAX_CHARS ? cutText(text, TITLE_MAX_CHARS).replace(/ [^ ]*$/, '') : text)
    .trim()
    .replace(TRAILING_MARKS, '');

/**
 * The title to show for a node: its own if that is short and meaningful, else one made from the
 * prompt or the type.
 */
export function deriveShortNodeTitle(
  title: unknown,
  prompt: unknown,
  type?: unknown,
  referenceName?: unknown,
): string {
  const own = compactNodeText(title);
  const isShort = own.split(' ').length <= 8 && own.length <= 48;
  if (isShort && own !== compactNodeText(prompt) && !looksLikeInternalNodeTitle(own)) return own;
  const reference = compactNodeText(referenceName);
  return (
    titleFromPrompt(prompt) ||
    (looksLikeInternalNodeTitle(reference) ? '' : reference) ||
    textOf(type) ||
    'Untitled'
  );
}

/** The node's title, unless it only says the type, as "Image" from the node library does. */
export const ownTitleOf = <Title>({ title, type }: { title?: Title; type?: unknown }) =>
  title === type ? undefined : title;

export function createNodeDisplayTitle(node: unknown): string {
  const { title, prompt, type, settings } = fieldsOf(node);
  const chosen = fieldsOf(settings);
  const own = ownTitleOf({ title, type }) || chosen.title;
  return deriveShortNodeTitle(own, prompt || chosen.prompt, type);
}
