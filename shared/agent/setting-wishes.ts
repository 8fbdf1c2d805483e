/** A value of a setting that a message names for a node. */
export interface Wish {
  value: string;
  /** Whether the words around it can mean nothing else, as in "make it 9:16". */
  isClear: boolean;
}

/** "Not 16:9", "instead of 5s", "the old one was 4k", "a clock that shows 9:16". */
const NO_WISH_BEFORE =
  /(?:\b(?:not|no|without|instead\s+of|rather\s+than|from|was|were|asked\s+for|shows?|showing|says?|reads?)|n't\s+need)\s+(?:(?:an?|the|in|at|only|just)\s+)*$/i;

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
    if (isCorrected || NO_WISH_BEFORE.test(before)) return [];
    const isClear = CLEAR_BEFORE.test(before) && CLEAR_AFTER.test(words.slice(end, end + NEAR));
    return { value, isClear };
  });
}
