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

const DOUBTS = [
  /\?|？|\b(?:how|what|which|who|why)\b/i,
  /n't\b|\b(?:not|cannot|dont|didnt|doesnt|wont|cant|no|nope|none|nor|nothing|never|without|instead|avoid|stop|cancel|forget|ignore|joking|kidding|myself|ourselves)\b/i,
  /\b(?:if|in\s+case|unless|until|till|before|after|once|when|whenever|soon|later|yet|wait|hold|(?<!the )first)\b/i,
  /\b(?:leave\s+(?:it|them|that)|never\s?mind|on\s+second\s+thoughts?)\b/i,
  /\b(?:tomorrow|tonight|morning|noon|evening|week|weekend|month|(?:mon|tues|wednes|thurs|fri|satur|sun)day)\b/i,
  // Somebody else, or the person later on, still has to say yes.
  /\b(?:approv\w*|sign(?:s|ed)?[\s-]?off|go-?ahead|green\s?light|permission|consent|clearance|pending|subject\s+to|provided|drafts?|on\s+(?:my|your|her|his|their|\w+'s)\s+(?:go|word|cue|signal|mark|command|ok|okay|say-so))\b/i,
  // "Not" and "yet" in languages in which people mix in the English names of buttons.
  /\b(?:nicht|nichts|kein\w*|noch|erst|pas|rien|ne|non|nada|nie|niet|geen|ikke|inte|ei|nein|nem)\b/i,
  /(?<!\p{L})(?:não|нет|не|δεν|μην)(?!\p{L})|[不别別勿]|ない|لا/iu,
];

/**
 * Whether something in the message denies, postpones or asks. It may concern another part of the
 * message, which can't be told from words alone.
 */
export const leavesDoubt = (words: string) => DOUBTS.some((doubt) => doubt.test(words));

const SEVERAL =
  /\b(?:both|each|every|all|others?|another|rest|respectively|them|these|those|first|second|third|last|next|two|three|four|five|six|nodes|pictures|images|photos|clips|videos|shots|scenes|versions|ones)\b|\band\s+(?:an?|one|the)\b/i;

/** Whether a message may be about several nodes, so that a setting may be meant for only one of them. */
export const mayConcernSeveral = (words: string) => SEVERAL.test(words);
