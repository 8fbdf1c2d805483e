/** A value of a setting that a message names for a node. */
export interface Wish {
  value: string;
  /** Whether the words around it can mean nothing else, as in "make it 9:16". */
  isClear: boolean;
}

/** "Instead of 5s", "the old one was 4k", "a clock that shows 9:16", "shorter than 8s". */
const NO_WISH_BEFORE =
  /\b(?:instead\s+of|(?:rather|shorter|longer|less|more)\s+than|from|was|were|asked\s+for|shows?|showing|says?|reads?)\s+(?:(?:an?|the|in|at|only|just)\s+)*$/i;

/** Words between a refusal and what it refuses: "don't make it 4k", "never render this in 4k". */
const BETWEEN =
  /(?:an?|the|any|it|this|that|them|me|in|at|to|as|on|of|for|with|en|only|just|ever|make|set|change|use|take|choose|put|want|need|like|have|be|go|pay|render|generate|create|enable|clips?|videos?|films?|pictures?|images?|photos?)/
    .source;
const REFUSED_BEFORE = new RegExp(
  `(?:n't|\\b(?:not|cannot|dont|doesnt|never|no|nobody|without|avoid|(?:any|every)thing\\s+but|nicht|kein\\w*|ohne|pas|sans|sin))\\s+(?:${BETWEEN}\\s+)*$`,
  'i',
);
const REFUSED_AFTER =
  /^\s*(?:(?:is|are|was|looks?|seems?|costs?|would\s+be)\s+(?:not|too|bad|ugly|wrong|expensive)\b|(?:is|are|does|do|was|would)n't\b)/i;

/** Whether the person refuses what is named between the two texts. */
export const isRefused = (before: string, after = '') =>
  REFUSED_BEFORE.test(before) || REFUSED_AFTER.test(after);

const CLEAR_BEFORE =
  /\b(?:make|set|change|switch|turn|put|want|need|use|render|generate|create|be)\s+(?:(?:it|this|that|me|an?|to|in|at|of|as|clip|video|picture|image|photo|film|now)\s+)*$/i;
const CLEAR_AFTER =
  /^\s*(?:$|[.,;!)\n]|(?:long|clip|video|picture|image|photo|film|please|now)\b)/i;

/** What stands between two values when the second one corrects the first: "16:9, no, 9:16". */
const CORRECTION =
  /^[\s,.;–-]*(?:or\s+)?(?:no|better|rather|actually|sorry|wait|i\s+mean|make\s+that)\b[\s,.;–-]*$/i;

/** How many characters around a value are looked at. */
const NEAR = 60;

/** The wished values in the order of the text. The pattern's first group is the value. */
export function findWishes(words: string, pattern: RegExp): Wish[] {
  const found = [...words.matchAll(pattern)].map(({ 0: whole, 1: value = '', index }) => ({
    value,
    start: index,
    end: index + whole.length,
  }));
  return found.flatMap(({ value, start, end }, place) => {
    const before = words.slice(Math.max(0, start - NEAR), start);
    const next = found[place + 1];
    const isCorrected = next && CORRECTION.test(words.slice(end, next.start));
    const after = words.slice(end, end + NEAR);
    if (isCorrected || NO_WISH_BEFORE.test(before) || isRefused(before, after)) return [];
    const isClear = CLEAR_BEFORE.test(before) && CLEAR_AFTER.test(after);
    return { value, isClear };
  });
}
