import { ANSWER_WAS_CUT_OFF, RUN_WAS_INTERRUPTED } from '../../../shared/agent/run.ts';
import { SERVER_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import type { AssistantState, Turn } from './state.ts';

type Conversation = Pick<AssistantState, 'messages' | 'toolCards' | 'error' | 'turnError'>;

/**
 * What to send after the last message has failed. It is the same message again, but not once the
 * assistant has worked on the canvas: everything would be made, and paid, a second time.
 */
export function turnAfterFailure(conversation: Conversation): Turn | undefined {
  const { messages, toolCards, error, turnError } = conversation;
  const failed = messages.findLast(({ role }) => role === 'user');
  if (!failed || !error || error !== turnError) return undefined;
  const answers = messages.filter(({ order }) => order > failed.order);
  const steps = [
    ...toolCards.filter(({ order }) => order > failed.order),
    ...answers.flatMap(({ trace }) => trace?.toolCards ?? []),
  ];
  const hasBegun =
    error === ANSWER_WAS_CUT_OFF ||
    error === RUN_WAS_INTERRUPTED ||
    steps.some(({ toolCall }) => !SERVER_EXECUTED_TOOLS.has(toolCall.toolName));
  if (hasBegun) return { text: 'Go on', attachments: [] };
  const { text, attachments, id: replaces } = failed;
  return { text, attachments, replaces };
}
