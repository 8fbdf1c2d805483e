import { textOf } from '../fields.ts';
import { type ExecutionIntent, parseExecutionIntent } from './execution-intent.ts';
import { spokenWords } from './message-words.ts';
import { findNamedNodes } from './named-nodes.ts';
import { readLanguage, type Saying } from './spoken-words.ts';

/** The nodes that the person means: any, the named ones, or all except some. */
type MeantNodes = 'any' | readonly string[] | { except: readonly string[] };

/**
 * What the person's message allows. The window's rules rest on it, whatever the assistant's model makes of
 * the message.
 */
export interface TurnConsent {
  execution: ExecutionIntent;
  /** The finished pictures and clips that may be generated anew as they are. */
  anew: MeantNodes;
  /**
   * The nodes that may be deleted. Missing if the words say neither that something is to be deleted nor that
   * something else is wanted.
   */
  deletion?: 'any' | readonly string[];
}

export function isMeant(meant: MeantNodes, nodeId: string) {
  if (meant === 'any') return true;
  return 'except' in meant ? !meant.except.includes(nodeId) : meant.includes(nodeId);
}

interface ShownCanvas {
  nodes: readonly { id: string; title?: string }[];
  selectedNodeIds: readonly string[];
}

/**
 * Reads from the words of a message what it allows. `question` is what the assistant has asked before, since
 * the message may only confirm that.
 */
export function readTurnConsent(
  message: string,
  canvas: ShownCanvas = { nodes: [], selectedNodeIds: [] },
  question = '',
): TurnConsent {
  const execution = parseExecutionIntent(message);
  const says = readLanguage(spokenWords(`${message}\n${question}`));
  const findNamed = (sentences: readonly string[]) => findNamedNodes(sentences, canvas.nodes, says);
  const saying = (text: string, what: Saying) =>
    sentencesOf(text).filter((sentence) => says(spokenWords(sentence), what));
  return { execution, anew: findMeantAnew(), deletion: findMeantForDeletion() };

  function findMeantForDeletion(): TurnConsent['deletion'] {
    const deletions = saying(`${message}\n${question}`, 'deletes');
    if (deletions.length === 0) {
      const isOther = (['makes', 'changes'] as const).some((what) => saying(message, what).length);
      return isOther ? [] : undefined;
    }
    const isAboutAll = deletions.some((sentence) => says(spokenWords(sentence), 'all'));
    const named = isAboutAll ? [] : findNamed(deletions);
    return named.length > 0 ? named : 'any';
  }

  /** Another take of a finished card is wanted, unless the message speaks of something else. */
  function findMeantAnew(): MeantNodes {
    const again = saying(message, 'again');
    const others = [...saying(message, 'changes'), ...saying(message, 'deletes')].filter(
      (sentence) => !again.includes(sentence),
    );
    if (sentencesOf(message).every((sentence) => others.includes(sentence))) return [];
    const { selectedNodeIds } = canvas;
    const limits = saying(message, 'only');
    if (selectedNodeIds.length > 0 && limits.length > 0) {
      return [...selectedNodeIds, ...findNamed(limits)];
    }
    const wanted = again.map((sentence) => findNamed([sentence]));
    // "Do it again" can mean each of them.
    if (wanted.some((ids) => ids.length === 0)) return 'any';
    return { except: findNamed(others).filter((id) => !wanted.flat().includes(id)) };
  }
}

const LAST_QUOTATION = /"[^"]*[.!?]"(?=\s+\p{Lu})/u.source;
const SENTENCE = new RegExp(
  `(?:(?!${LAST_QUOTATION})"[^"]*"|[^.!?;\\n"]|"(?![^"]*"))+(?:${LAST_QUOTATION})?`,
  'gu',
);

/** The sentences of a message. A full stop within quotation marks ends one only at their end. */
const sentencesOf = (message: string) => message.replace(/[“”„‟«»]/g, '"').match(SENTENCE) ?? [];

interface NamedModel {
  id: string;
  name?: string;
  aliases?: readonly string[];
}

/** Parts of model names that say nothing about the model, or that are common words. */
const COMMON_PARTS =
  /^(?:\d.*|.|image|images|video|text|to|lite|fast|pro|mini|max|quality|standard|default|turbo|draft|motion|control|reference|preview|prime|imagine|banana|t2v|i2v)$/;
/** "Use a cheaper model" leaves the choice to the assistant, but "the model's dress" doesn't. */
const ANY_MODEL =
  /\bmod(?:el|èle|ell|elo|ello|elu|elem|eli|elini|elle)s?\b(?!'s)|модел|モデル|模型|모델|نموذج/iu;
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
export function questionBefore(history: History) {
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
