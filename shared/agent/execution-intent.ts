import { leavesDoubt, spokenWords } from './message-words.ts';

/**
 * What the words of a message say about generating: "generate" orders it, "setup_only" declines it or
 * asks for nodes alone, and "open" leaves it to the assistant.
 */
export type ExecutionIntent = 'generate' | 'setup_only' | 'open';

const MEDIA = /(?:images?|pictures?|photos?|clips?|videos?|films?|movies?)/.source;
const RESULTS = `(?:${MEDIA}|nodes?|shots?|scenes?|versions?|variations?|takes?|ones?|generations?)`;
const POINTED_AT = /(?:it|them|this|that|these|those|all|both|everything|anything)/.source;
/** Up to two words that describe the noun after them. */
const DESCRIBED = /(?:(?!(?:in|on|of|at|with|for|from|to|and|or)\b)[\w-]+\s+){0,2}/.source;
const RESULT_NOUN = `(?:(?:the|an?|any|my|our|your|all|more|this|that|these|those)\\s+)*${DESCRIBED}${RESULTS}\\b`;

/** These speak of when and whether something is generated, and not of what it shows. */
const WHEN =
  /(?:yet|now|today|tonight|until|till|before|unless|again|anymore|please|without\s+(?:asking|me|my))\b/
    .source;
const END = `\\s*(?:$|[.,;:!?)\\n]|(?:and|but|or|just|only)\\b|${WHEN})`;
/** "Don't generate it in 4k" and "no images of people" say how, not whether. */
const NOT_HOW = /(?!\s+(?:in|with|without|of|like|so|too|that|as|at|by|twice)\b)/.source;
/**
 * What may follow "don't generate" when it declines the generation. "Don't generate any people" is
 * about the picture.
 */
const DECLINED = `(?:\\s+${POINTED_AT}${END}|\\s+${RESULT_NOUN}(?:${END}|${NOT_HOW}))`;
const NEGATION = /\b(?:do\s+not|don't|dont|never|without)\s+/.source;

const DECLINES_GENERATION = [
  `${NEGATION}(?:generat(?:e|ing)|queue(?:ing)?|queuing|render(?:ing)?)\\b(?:${DECLINED}|${END})`,
  // "Never running" and "no queue" describe a scene as well.
  `${NEGATION}run(?:ning)?\\b(?:${DECLINED}|\\s+${WHEN})`,
  `\\bno\\s+(?:generat(?:e|ing|ion)|queue?ing|render(?:ing)?)\\b(?:${DECLINED}|${END})`,
  `\\bno\\s+queue\\s+${WHEN}`,
  /\bset\s?up\s+only\b/.source,
  /\b(?:only|just)\s+(?:set\s?up|create|build|add)\s+(?:(?:the|an?)\s+)?nodes?\b/.source,
].map((pattern) => new RegExp(pattern, 'i'));

const LEAD_IN = /^(?:(?:please|pls|now|then|ok|okay|yes|so|just|only|also)\b[\s,]*)*/.source;
const ORDERS_GENERATION = [
  // "Generate a boat", but not "Generate titles" nor "Generate button".
  `${LEAD_IN}(?:re-?)?(?:generate|render)(?:$|\\s+(?:${POINTED_AT}|now|again|please|the|an?|another|my|our|only|in\\s+\\d+[kp]|with|${DESCRIBED}${RESULTS})\\b)(?!.*\\b(?:prompts?|titles?|names?|texts?|ideas?|lists?|scripts?|summary)\\b)`,
  `${LEAD_IN}(?:(?:re-?)?run|re-?try|queue|animate)(?:$|\\s+(?:now\\b|again\\b|please\\b|${POINTED_AT}\\b(?!\\s+(?:by|past|through)\\b)|${RESULT_NOUN}))`,
  `${LEAD_IN}(?:make|create|draw|give\\s+me)\\s+(?:me\\s+)?(?:an?|another)\\s+(?!.*\\b(?:nodes?|cop(?:y|ies))\\b).*\\b${MEDIA}(?:$|\\s+(?:of|with|in|from)\\b)`,
].map((pattern) => new RegExp(pattern, 'i'));

const ASKS_FOR_NODES = new RegExp(
  `\\b(?:create|add|make|build|set\\s?up|place|put|prepare|insert)\\s+(?:in\\s+)?(?:an?|some|one|two|three|four|five|six|\\d+|new|empty)\\s+${DESCRIBED}nodes?\\b`,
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
  const isOrdered = partsOf(words).some((part) =>
    ORDERS_GENERATION.some((pattern) => pattern.test(part)),
  );
  // "Don't generate the first one, generate the second one" does both.
  if (DECLINES_GENERATION.some((pattern) => pattern.test(words))) {
    return isOrdered ? 'open' : 'setup_only';
  }
  if (isOrdered) return leavesDoubt(words) ? 'open' : 'generate';
  return ASKS_FOR_NODES.test(words) ? 'setup_only' : 'open';
}
