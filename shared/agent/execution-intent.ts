import { leavesDoubt, spokenWords } from './message-words.ts';
import { readLanguage } from './spoken-words.ts';

/**
 * What the words of a message say about generating: "generate" orders it, "setup_only" declines it or
 * asks for nodes alone, and "open" leaves it to the assistant.
 */
export type ExecutionIntent = 'generate' | 'setup_only' | 'open';

const MEDIA = /(?:images?|pictures?|pics?|photos?|clips?|videos?|films?|movies?)/.source;
/** Pictures and clips by their use. */
const PICTURES =
  /(?:posters?|logos?|portraits?|drawings?|paintings?|illustrations?|thumbnails?|wallpapers?|banners?|animations?|trailers?|teasers?)/
    .source;
const RESULTS = `(?:${MEDIA}|nodes?|shots?|scenes?|versions?|variations?|takes?|ones?|generations?)`;
const POINTED_AT = /(?:it|them|this|that|these|those|all|both|everything|anything)/.source;
const NO_PREPOSITION =
  /(?!(?:in|on|of|at|with|for|from|to|about|by|through|under|over|into|behind|before|after|and|or)\b)/
    .source;
/** Up to two words that describe the noun after them. */
const DESCRIBED = `(?:${NO_PREPOSITION}[\\w:-]+\\s+){0,2}`;
const RESULT_NOUN = `(?:(?:the|an?|any|my|our|your|all|more|this|that|these|those)\\s+)*${DESCRIBED}${RESULTS}\\b`;

/** These speak of when and whether something is generated, and not of what it shows. */
const WHEN =
  /(?:yet|now|today|tonight|until|till|before|unless|again|anymore|please|without\s+(?:asking|me|my))\b/
    .source;
const END = `\\s*(?:$|[.,;:!?)\\n]|(?:and|but|or|just|only)\\b|${WHEN})`;
/** "Don't generate it in 4k" and "no images of people" say how, not whether. */
const NOT_HOW = /(?!\s+(?:in|with|without|of|like|so|too|that|as|at|by|twice)\b)/.source;
/** "Don't generate image captions" and "the clip's title" are about texts. */
const NO_TEXT =
  /(?!'s\b|\s+(?:captions?|subtitles?|titles?|names?|texts?|prompts?|descriptions?|scripts?)\b)/
    .source;
/**
 * What may follow "don't generate" when it declines the generation. "Don't generate any people" is
 * about the picture.
 */
const DECLINED = `(?:\\s+${POINTED_AT}${END}|\\s+${RESULT_NOUN}(?:${END}|${NOT_HOW}${NO_TEXT}))`;
const NEGATION = /\b(?:do\s+not|don't|dont|never|without)\s+/.source;

const DECLINES_GENERATION = [
  `${NEGATION}(?:generat(?:e|ing)|queue(?:ing)?|queuing|render(?:ing)?)\\b(?:${DECLINED}|${END})`,
  // "Never running" and "no queue" describe a scene as well.
  `${NEGATION}run(?:ning)?\\b(?:${DECLINED}|\\s+${WHEN})`,
  `\\bno\\s+(?:generat(?:e|ing|ion)|queue?ing|render(?:ing)?)\\b(?:${DECLINED}|${END})`,
  `\\bno\\s+queue\\s+${WHEN}`,
  /\bset\s?up\s+only\b/.source,
].map((pattern) => new RegExp(pattern, 'gi'));

/** "Don't generate everything, only the selected one" still wants something generated. */
const WANTS_SOME = new RegExp(
  `\\b(?:only|just)\\s+(?:(?:the|an?|this|that|these|those)\\s+(?!(?:\\S+\\s+)?nodes?\\b)|\\d|${MEDIA}\\b)`,
  'i',
);
/** So does "don't generate images anymore, I want clips". */
const WANTS_MEDIA = new RegExp(
  [
    `\\b(?:want|need)\\s+(?:an?\\s+)?${MEDIA}\\b`,
    `(?:^|[.;:!?\\n])\\s*an?\\s+${DESCRIBED}${MEDIA}\\b`,
  ].join('|'),
  'i',
);

const LEAD_IN = /^(?:(?:please|pls|now|then|ok|okay|yes|so|just|only|also)\b[\s,]*)*/.source;
const ADVERB = /(?:now|again|please|pls|in\s+\d+[kp]|with\s+(?:audio|sound))\b/.source;
const DETERMINERS = /(?:(?:the|my|our|your|this|that|these|those|all|both)\s+)+/.source;
/** What the canvas can generate. Anything with another name, such as a tagline, may be a text. */
const GENERATED = [
  `${POINTED_AT}(?:\\s+(?:all|both))?`,
  `(?:${DETERMINERS}|(?:an?|another|some|more)\\s+)?${DESCRIBED}(?:${MEDIA}|${PICTURES})`,
  `${DETERMINERS}${DESCRIBED}${RESULTS}`,
  /(?:nodes?|shots?|scenes?)\s+\d+/.source,
].join('|');
/** The end of a name. "The clip" goes on in "the clip titles", which are something else. */
const NAME_ENDS =
  /(?=$|\s+(?:of|with|without|in|from|for|at|on|about|as|to|that|which|where|who|again|now|please|pls|too|also|first|instead|once|twice)\b)/
    .source;
const VERSIONS = `${DESCRIBED}(?:versions?|variations?|takes?|options?)`;
const ORDERED = `(?:\\s+${ADVERB})*(?:$|\\s+${VERSIONS}$|\\s+(?:${VERSIONS}\\s+of\\s+)?(?:${GENERATED})${NAME_ENDS})`;
/** "Queue these for Anna", "run them past Tom" and "queue it behind the trailer" may order nothing. */
const NO_OTHER_LINE = /(?!.*\b(?:for|to|by|past|through|on|at|as|behind|before)\b)/.source;
const GENERATES = [
  `${LEAD_IN}(?:re-?)?(?:generate|render)(?:\\s+(?:me|us|only|just)\\b)?${ORDERED}`,
  `${LEAD_IN}(?:(?:re-?)?run|re-?try|queue|animate)${NO_OTHER_LINE}${ORDERED}`,
].map((pattern) => new RegExp(pattern, 'i'));
/** "Make a very short film", but neither "make a plan for a film" nor "make a film poster". */
const MAKES_MEDIA = new RegExp(
  `${LEAD_IN}(?:make|create|draw|give\\s+me)\\s+(?:me\\s+)?(?:an?|another)\\s+(?:${NO_PREPOSITION}\\S+\\s+)*${MEDIA}(?:$|\\s+(?:of|with|in|from)\\b)`,
  'i',
);

const ASKS_FOR_NODES = new RegExp(
  `\\b(?:create|add|make|build|set\\s?up|place|put|prepare|insert)\\s+(?:in\\s+)?(?:an?|some|one|two|three|four|five|six|\\d+|new|empty)\\s+${DESCRIBED}nodes?\\b|\\b(?:only|just)\\s+(?:set\\s?up|create|build|add)\\s+(?:the\\s+)?nodes?\\b`,
  'i',
);
/** What else is said of new nodes that are not generated. Anything else, such as "go", may order it. */
const LAYS_OUT = new RegExp(
  `${LEAD_IN}(?:$|(?:connect|link|wire|attach|name|call|title|label|rename|group|arrange|align|thanks?|thx)\\b)`,
  'i',
);

const partsOf = (words: string) =>
  words.split(/[.,:](?!\d)|[;!?()\n]+|\b(?:and|but|then)\b/i).map((part) => part.trim());

/**
 * Whether the message orders a generation or declines it. A wrong guess would cost money or forbid
 * what was asked for, so only clear words count.
 */
export function parseExecutionIntent(message: unknown): ExecutionIntent {
  const words = spokenWords(message);
  const parts = partsOf(words);
  const isAny = (texts: readonly string[], patterns: readonly RegExp[]) =>
    texts.some((text) => patterns.some((pattern) => pattern.test(text)));
  const refusals = DECLINES_GENERATION.flatMap((pattern) => [...words.matchAll(pattern)]);
  if (refusals.length > 0) {
    const ends = refusals.map(({ 0: refusal, index }) => index + refusal.length);
    // "Make a picture, but don't generate it yet" orders nothing, "don't generate it, make a clip" does.
    const rest = words.slice(Math.max(...ends));
    const isSomeWanted =
      isAny(parts, GENERATES) ||
      isAny([words], [WANTS_SOME]) ||
      isAny(partsOf(rest), [MAKES_MEDIA]) ||
      isAny([rest], [WANTS_MEDIA]);
    return isSomeWanted ? 'open' : 'setup_only';
  }
  const isOrdered = isAny(parts, [...GENERATES, MAKES_MEDIA]);
  if (isOrdered) return leavesDoubt(words) ? 'open' : 'generate';
  const others = parts.filter((part) => !ASKS_FOR_NODES.test(part));
  const isForNodesAlone =
    others.length < parts.length && others.every((part) => LAYS_OUT.test(part));
  return isForNodesAlone || isPostponed(words) ? 'setup_only' : 'open';
}

/** Whether the message postpones the generation in another language, and orders no other one after that. */
function isPostponed(words: string) {
  const says = readLanguage(words);
  const parts = partsOf(words);
  const last = parts.findLastIndex((part) => says(part, 'waits'));
  const rest = parts.slice(last + 1);
  return last >= 0 && !rest.some((part) => says(part, 'makes') || says(part, 'only'));
}
