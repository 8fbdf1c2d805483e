import { textOf } from '../fields.ts';

interface NamedModel {
  id: string;
  name?: string;
  aliases?: readonly string[];
}

/** Parts of model names that say nothing about the model, or that are common words. */
const COMMON_PARTS =
  /^(?:\d.*|.|image|images|video|text|to|lite|fast|pro|mini|max|quality|standard|default|turbo|draft|motion|control|reference|preview|prime|imagine|banana|t2v|i2v)$/;
/** "Use a cheaper model" leaves the choice to the assistant, but "the model's dress" doesn't. */
const ANY_MODEL = /\bmod[eè]l\p{L}*\b(?!'s)|модел|モデル|模型|모델|نموذج/iu;
/** "Which model was this made with?" asks for no other one. */
const QUESTION_ABOUT_MODEL =
  /\b(?:which|what)\s+model\s+(?:is|was|are|were|did|has|have)\b[^.!?]*\b(?:made|generated|created|rendered|used?|from)\b[^.!?]*\?/gi;

/** Whether the words name a model, at least loosely, or ask for another one. */
export function namesModel(words: string, { id, name = '', aliases = [] }: NamedModel) {
  if (ANY_MODEL.test(words.replace(QUESTION_ABOUT_MODEL, ''))) return true;
  const said = new Set(partsOf(words));
  const parts = [id, name, ...aliases].flatMap(partsOf);
  const isNamed = parts.some((part) => !COMMON_PARTS.test(part) && said.has(part));
  // "Video Fast" consists of common words alone.
  const isWholeName = partsOf(name).length > 1 && words.toLowerCase().includes(name.toLowerCase());
  return isNamed || isWholeName;
}

const partsOf = (text: string) => text.toLowerCase().split(/[^\p{L}\p{N}]+/u);

/** The longest message that can be a mere answer, such as "yes, go on". */
const MOST_WORDS_OF_ANSWER = 3;

type History = readonly { role: string; content: string }[];

/** What the assistant has asked in its last answer. */
function questionBefore(history: History) {
  const last = history.at(-1);
  return last?.role === 'assistant'
    ? (last.content.match(/[^.!?\n]*[?？؟]/g) ?? []).join('\n')
    : '';
}

/**
 * The words in which the person can have named a model: their message, the questions that it answers, and
 * their message before if this one only confirms it.
 */
export function wordsAboutModels(message: string, history: History) {
  const isAnswer = textOf(message).split(/\s+/).length <= MOST_WORDS_OF_ANSWER;
  const before = isAnswer ? history.findLast(({ role }) => role === 'user')?.content : undefined;
  return [message, questionBefore(history), before ?? ''].join('\n');
}
