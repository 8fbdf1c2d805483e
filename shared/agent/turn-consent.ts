import { textOf } from '../fields.ts';
import { type ExecutionIntent, parseExecutionIntent } from './execution-intent.ts';
import { spokenWords } from './message-words.ts';

/** The ids of the nodes that the person has named for something. "any" if they have named none. */
type MeantNodes = readonly string[] | 'any';

/**
 * What the person's message allows. The window's rules rest on it, whatever the assistant's model makes of
 * the message.
 */
export interface TurnConsent {
  execution: ExecutionIntent;
  /** The finished pictures and clips that may be generated anew as they are. */
  anew: MeantNodes;
  deletion: MeantNodes;
}

export const isMeant = (meant: MeantNodes, nodeId: string) =>
  meant === 'any' || meant.includes(nodeId);

/** Without a match the person is asked, so a missing language costs a question and no money. */
const AGAIN = [
  /\b(?:again|another|once\s+more|one\s+more(?!\s+(?:sentence|word|line|paragraph|verse|text|note)s?\b)|re-?(?:generat|run|render|do|mak|roll|try)\w*|repeat|retakes?|variations?|(?:new|different|other|more)\s+(?:takes?|versions?|ones?|tr(?:y|ies)|results?)|from\s+scratch)\b/i,
  /\b(?:noch\s*(?:ein)?mal|nochmals|erneut|wieder|encore|nouveau|refai\w*|otra\s+vez|de\s+nuevo|ancora|di\s+nuovo|de\s+novo|novamente|outra\s+vez|opnieuw|nog\s+een|igen|uudelleen|ponownie|jeszcze\s+raz|tekrar)\b/i,
  /снова|заново|ещ[её]\s+раз|もう一度|もう一回|再度|再生成|重新|再次|再来|다시/i,
];
/**
 * "Generate it" and nothing else is meant for what is there, also if that is finished. "Generate a picture"
 * is meant for a new one.
 */
const BARE_ORDER =
  /^\W*(?:please\s+)?(?:generate|render|run|queue)\b(?!\s+(?:me\b|an?\b|some\b|(?:pictures|images|photos|clips|videos)\s+of\b))[^,;.!?]*[.!\s]*$/i;
const SEVERAL_DEEDS = /\b(?:and|then|but)\b/i;

const DELETION = [
  /\b(?:delet|remov|eras|discard|trash|replac)\w*|\bget\s+rid\b|\bthrow\b.*\b(?:away|out)\b|\b(?:undo|start\s+over|keep\s+only|only\s+keep|just\s+keep)\b/i,
  // Elsewhere, these describe a picture: "a clear sky", "an empty theatre".
  /(?:^|[.,;:!?\n]|\b(?:and|then|please|just|now|also|you|to)\b)\s*(?:clear|clean|tidy|drop|scrap|wipe|empty|reset|merge)\b/i,
  /\b(?:entfern|aufräum|leer|weg\b|supprim|effac|enl[eè]v|retir|vide|nettoi|elimin|borr|quit|limpi|vac[ií]|apag|limp|cancell|rimuov|puli|svuot|verwijder|opruim|usu[nń]|skasuj|radera|rensa|slet|fjern|poista|kaldır|temizle)|lösch|ta\s+bort/i,
  /удал|убер|убра|сотр|стер|очист|削除|消し|消す|片付|删除|删掉|清除|清空|移除|삭제|지워|제거|حذف|हटा/i,
];

type ShownNodes = readonly { id: string; title?: string }[];

const SHORTEST_TITLE = 3;

export function readTurnConsent(message: string, nodes: ShownNodes = []): TurnConsent {
  const sentences = sentencesOf(message);
  const meantBy = (isAbout: (words: string) => boolean) =>
    findMeantNodes(
      sentences.filter((sentence) => isAbout(spokenWords(sentence))),
      nodes,
    );
  return {
    execution: parseExecutionIntent(message),
    anew: meantBy(
      (words) =>
        (BARE_ORDER.test(words) && !SEVERAL_DEEDS.test(words)) ||
        AGAIN.some((pattern) => pattern.test(words)),
    ),
    deletion: meantBy((words) => DELETION.some((pattern) => pattern.test(words))),
  };
}

const LAST_QUOTATION = /"[^"]*[.!?]"(?=\s+\p{Lu})/u.source;
const SENTENCE = new RegExp(
  `(?:(?!${LAST_QUOTATION})"[^"]*"|[^.!?;\\n"]|"(?![^"]*"))+(?:${LAST_QUOTATION})?`,
  'gu',
);

/** The sentences of a message. A full stop within quotation marks ends one only at their end. */
const sentencesOf = (message: string) => message.replace(/[“”„‟«»]/g, '"').match(SENTENCE) ?? [];

/** The nodes whose titles stand in these sentences. */
function findMeantNodes(sentences: readonly string[], nodes: ShownNodes): MeantNodes {
  if (sentences.length === 0) return [];
  const text = sentences.join('\n').toLowerCase();
  const named = nodes.filter(({ title = '' }) => {
    const name = title.trim().toLowerCase();
    return name.length >= SHORTEST_TITLE && text.includes(name);
  });
  return named.length > 0 ? named.map(({ id }) => id) : 'any';
}

interface NamedModel {
  id: string;
  name?: string;
  aliases?: readonly string[];
}

/** Parts of model names that say nothing about the model, or that are common words. */
const COMMON_PARTS =
  /^(?:\d.*|.|image|images|video|text|to|lite|fast|pro|mini|max|quality|standard|default|turbo|draft|motion|control|reference|preview|prime|imagine|banana|t2v|i2v)$/;
/** "Use a cheaper model" leaves the choice to the assistant, but "the model's dress" doesn't. */
const ANY_MODEL = /\bmod(?:el|èle|ell|elo|ello|elu)s?\b(?!'s)|модел|モデル|模型|모델/iu;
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

interface Spoken {
  role: string;
  content: string;
}

/**
 * The words in which the person can have named a model: their message, the questions that it answers, and
 * their message before if this one only confirms it.
 */
export function wordsAboutModels(message: string, history: readonly Spoken[]) {
  const last = history.at(-1);
  const asked = last?.role === 'assistant' ? (last.content.match(/[^.!?\n]*\?/g) ?? []) : [];
  const isAnswer = textOf(message).split(/\s+/).length <= MOST_WORDS_OF_ANSWER;
  const before = isAnswer ? history.findLast(({ role }) => role === 'user')?.content : undefined;
  return [message, ...asked, before ?? ''].join('\n');
}
