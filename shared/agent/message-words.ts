import { textOf } from '../fields.ts';

/**
 * Words in quotation marks are on a sign in the picture, in a file that was pasted, or somebody
 * else's. An apostrophe or the sign for inches opens no quotation.
 */
const QUOTED = /(?<![\p{L}\p{N}])(?:"[^"]*"|'(?:[^'\n]|'(?=\p{L})){0,500}'(?!\p{L}))/gu;

/** What the person says in a message, without what they quote. Keyboards write ’ for an apostrophe. */
export const spokenWords = (message: unknown) =>
  textOf(message)
    .replace(/[“”„‟«»]/g, '"')
    .replace(/[‘’‚‛]/g, "'")
    .replace(QUOTED, '""');

const DOUBT =
  /[?？]|n't\b|\b(?:not|no|never|without|instead|stop|cancel|myself|if|unless|until|before|after|once|when|later|tomorrow|yet|wait|first)\b/i;

/**
 * Whether something in the message denies, postpones or asks. It may concern another part of the
 * message, which can't be told from words alone.
 */
export const leavesDoubt = (words: string) => DOUBT.test(words);

const SEVERAL =
  /\b(?:both|each|every|all|others?|another|rest|respectively|them|these|those|first|second|third|last|next|two|three|four|five|six|nodes|pictures|images|photos|clips|videos|shots|scenes|versions|ones)\b|\band\s+(?:an?|one|the)\b/i;

/** Whether a message may be about several nodes, so that a setting may be meant for only one of them. */
export const mayConcernSeveral = (words: string) => SEVERAL.test(words);
