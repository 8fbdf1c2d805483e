import { leavesDoubt, spokenWords } from './message-words.ts';

/**
 * Whether the message orders a generation ("generate") or declines it ("setup_only"). "open" leaves that to
 * the assistant.
 */
export type ExecutionIntent = 'generate' | 'setup_only' | 'open';

const MEDIA = /(?:image|picture|photo|clip|video|film)s?/.source;
const REFUSED =
  /\b(?:do not|don't|dont|never|without|no)\s+(?:generat(?:e|ing|ion)|queue?(?:ing)?|render(?:ing)?|run)/
    .source;
const END = /\s*(?:$|[.,;:!?)\n]|(?:yet|now|again|until|today|please)\b)/.source;
const STARTS = /\b(?:generate|render|run|queue|animate|start|go)\b/.source;

/** "Don't generate it yet" declines, "don't generate it in 4k" doesn't. */
const DECLINES = new RegExp(`${REFUSED}(?:\\s+(?:it|them|this|that|anything))?${END}`, 'i');
const DECLINES_MEDIA = new RegExp(
  `${REFUSED}\\s+(?:(?:an?|any|the|my|these|those)\\s+)?(?:\\w+\\s+)?${MEDIA}${END}`,
  'gi',
);
/** Beside "don't generate the clip yet", something else may be ordered: "make the fox darker". */
const MAY_ORDER = new RegExp(`${STARTS}|\\b(?:make|draw|${MEDIA})\\b`, 'i');
/** "Create a new image node" is no order for an image. */
const NODES_ALONE = new RegExp(
  `\\b(?:create|add|make|build|place|set up)\\s+(?:(?:an?|the|some)\\s+(?:\\w+\\s+)?|(?:an?|another)\\s+(?:\\w+\\s+)?${MEDIA}\\s+)nodes?\\b(?!.*${STARTS})`,
  'is',
);
const ORDERS = new RegExp(
  `\\b(?:generate|render|run|queue|animate|make|create|draw)\\s+(?:it|them|this|that|(?:an?|the|another)\\s+(?:\\w+\\s+)?${MEDIA})\\b`,
  'i',
);

export function parseExecutionIntent(message: unknown): ExecutionIntent {
  const words = spokenWords(message);
  const rest = words.replace(DECLINES_MEDIA, '');
  const isDeclined = DECLINES.test(words) || (rest !== words && !MAY_ORDER.test(rest));
  if (isDeclined || NODES_ALONE.test(words)) return 'setup_only';
  return ORDERS.test(words) && !leavesDoubt(words) ? 'generate' : 'open';
}
