import { leavesDoubt, spokenWords } from './message-words.ts';

/**
 * Whether the message orders a generation ("generate") or declines it ("setup_only"). "open" leaves that to
 * the assistant.
 */
export type ExecutionIntent = 'generate' | 'setup_only' | 'open';

/** "Don't generate it yet" declines, "don't generate it in 4k" doesn't. */
const DECLINES =
  /\b(?:do not|don't|dont|never|without|no)\s+(?:generat(?:e|ing|ion)|queue?(?:ing)?|render(?:ing)?|run)(?:\s+(?:it|them|this|that|anything|(?:(?:any|the)\s+)?(?:image|picture|photo|clip|video|film)s?))?\s*(?:$|[.,;:!?)\n]|(?:yet|now|again|until|today|please)\b)/i;
const NODES_ALONE =
  /\b(?:create|add|make|build|place|set up)\s+(?:an?|another|the|some)\s+(?:\w+\s+)?(?:(?:image|picture|photo|clip|video|film)\s+)?nodes?\b(?!.*\b(?:generate|render|run|queue|animate|start|go)\b)/is;
const ORDERS =
  /\b(?:generate|render|run|queue|animate|make|create|draw)\s+(?:it|them|this|that|(?:an?|the|another)\s+(?:\w+\s+)?(?:image|picture|photo|clip|video|film)s?)\b/i;

export function parseExecutionIntent(message: unknown): ExecutionIntent {
  const words = spokenWords(message);
  if (DECLINES.test(words) || NODES_ALONE.test(words)) return 'setup_only';
  return ORDERS.test(words) && !leavesDoubt(words) ? 'generate' : 'open';
}
