/*
 * Supplies minimal data for tests of runs. The overrides given to `newRun` are spread last, so
 * they win over the defaults.
 */
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentModelStatus, AgentToolCall } from '../../../shared/agent/run.ts';
import { normalizeWorkflowAgentState } from '../state/workflow-agent-state-form.ts';
import type { NewRun } from './run-store.ts';

/** The data for a test run about a film of a paper boat. */
export const newRun = (fields: Partial<NewRun> = {}): NewRun => ({
  workflowId: 'boat',
  conversationId: 'chat',
  message: 'A short film of a paper boat',
  canvasContext: {} as AgentCanvasContext,
  systemPrompt: '',
  model: { modelName: 'sandbox' } as AgentModelStatus,
  workflowAgentState: normalizeWorkflowAgentState(undefined, 'boat'),
  ...fields,
});

/**
 * The tool name and input are fixed, so calls differ only by their id.
 */
export const callOf = (toolCallId: string): AgentToolCall => ({
  toolCallId,
  toolName: 'createNodes',
  input: {},
  frontendExecuted: true,
});

/**
 * Pass the id that was given to `callOf`, so that the result belongs to that call.
 */
export const resultOf = (toolCallId: string) => ({
  ok: true,
  toolCallId,
  toolName: 'createNodes',
});
