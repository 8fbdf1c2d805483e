import type { AgentToolResult, TransactionWarning } from '../../../shared/agent/run.ts';

/** The result of a tool call, apart from the names of the call. */
export type Outcome = Omit<AgentToolResult, 'toolCallId' | 'toolName'>;

export const refuse = (error: string, skipped?: Outcome['skipped']): Outcome => ({
  ok: false,
  error,
  ...(skipped && { skipped }),
});

export const warn = (
  code: string,
  message: string,
  nodeIds?: readonly string[],
): TransactionWarning => ({
  code,
  message,
  operationIndex: 0,
  ...(nodeIds && { nodeIds }),
});
