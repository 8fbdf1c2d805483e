import {
  type AgentToolNodeLabels,
  buildAgentToolNodeLabels,
  mergeAgentToolNodeLabels,
  noteToolCallLabels,
  pickToolCallLabels,
} from '../../../shared/agent/agent-node-labels.ts';
import { isHiddenAgentToolCall } from '../../../shared/agent/agent-tool-presentation.ts';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunEvent, AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { fieldsOf, withoutUndefined } from '../../../shared/fields.ts';
import type { AskedNodes } from '../../agents/tools/asked-nodes.ts';

export type ToolCardStatus = 'approval' | 'pending' | 'running' | 'completed' | 'stopped' | 'error';

/** A tool call in the conversation. */
export interface ToolCard {
  toolCall: AgentToolCall;
  status: ToolCardStatus;
  /** Its place among the messages and tool cards. */
  order: number;
  /** The names of the nodes in this call. */
  nodeLabels: AgentToolNodeLabels;
  /** The run that made the call. Only this run gets the person's answer. */
  runId?: string;
  result?: AgentToolResult;
  error?: string;
  approvalReason?: string;
  /** For a question: its nodes as they were when it was asked. */
  asked?: AskedNodes;
}

type Cards = readonly ToolCard[];
type ToolResultEvent = Extract<AgentRunEvent, { type: 'tool_result' }>;

/**
 * The card of a call. The run's id is needed as well, since many models number their calls from 1 in
 * each run.
 */
export const findCard = (cards: Cards, toolCallId: string, runId: string | undefined) =>
  cards.find((card) => card.toolCall.toolCallId === toolCallId && card.runId === runId);

export const keyOfCard = ({ runId, toolCall }: ToolCard) => `${runId}:${toolCall.toolCallId}`;

export const normalizeToolCall = (event: Partial<AgentToolCall>): AgentToolCall =>
  withoutUndefined({
    toolCallId: event.toolCallId || crypto.randomUUID(),
    toolName: event.toolName || 'tool',
    input: fieldsOf(event.input),
    frontendExecuted: event.frontendExecuted === true,
    requiresApproval: event.requiresApproval,
    step: event.step,
    doubt: event.doubt,
    attachedPictures: event.attachedPictures,
    unaskedModels: event.unaskedModels,
    summary: event.invalid ? 'Invalid tool call' : undefined,
    turnIntent: event.turnIntent,
  });

/** Adds or changes the card of a call. Calls that only look something up have none. */
export function upsertToolCard(cards: Cards, card: ToolCard): Cards {
  if (isHiddenAgentToolCall(card.toolCall, card.result)) return cards;
  const existing = findCard(cards, card.toolCall.toolCallId, card.runId);
  return existing
    ? cards.map((other) => (other === existing ? { ...existing, ...card } : other))
    : [...cards, card];
}

/** Marks the calls that a run hasn't finished as failed, or as stopped if the person has ended the run. */
export const endToolCards = (
  cards: Cards,
  runId: string | undefined,
  { isCancelled = false } = {},
): Cards =>
  cards.map((card) =>
    card.runId === runId && (card.status === 'pending' || card.status === 'running')
      ? { ...card, status: isCancelled ? 'stopped' : 'error' }
      : card,
  );

/** The names of the nodes in this call, from the canvas, the other cards and the call's result. */
export function labelsForToolCall(
  context: AgentCanvasContext | undefined,
  cards: Cards,
  toolCall: AgentToolCall,
  result?: AgentToolResult,
) {
  const onCanvas = buildAgentToolNodeLabels(context);
  const changed = mergeCardNodeLabels(cards.filter((card) => changesNodes(card.toolCall)));
  const labels = pickToolCallLabels(
    { get: (key) => changed.get(key) ?? onCanvas.get(key) },
    toolCall,
    result,
  );
  noteToolCallLabels(labels, toolCall, result, context);
  return labels;
}

const asksBeforeRunning = ({ toolName }: AgentToolCall) =>
  toolName === 'deleteNodes' || toolName === 'queueNodes';

/** Updates the names in the open questions, since nodes may have been renamed. */
export const refreshApprovalCardLabels = (cards: Cards, labels: AgentToolNodeLabels): Cards =>
  cards.map((card) => {
    const changed = asksBeforeRunning(card.toolCall)
      ? pickToolCallLabels(labels, card.toolCall)
      : new Map();
    return changed.size === 0
      ? card
      : { ...card, nodeLabels: mergeAgentToolNodeLabels(card.nodeLabels, changed) };
  });

export const mergeCardNodeLabels = (cards: Cards) =>
  mergeAgentToolNodeLabels(...cards.map(({ nodeLabels }) => nodeLabels));

/** Whether the card is a question that is shown above the message field and not in the conversation. */
export const isGenerationApprovalCard = ({ status, toolCall }: ToolCard) =>
  status === 'approval' && asksBeforeRunning(toolCall);

export const changesNodes = ({ toolName }: AgentToolCall) =>
  toolName === 'createNodes' || toolName === 'updateNodes';

export function applyToolResultToCards(
  cards: Cards,
  { result, ...event }: ToolResultEvent,
  order: number,
  labels: Pick<AgentToolNodeLabels, 'get'>,
): Cards {
  const toolCallId = event.toolCallId || result?.toolCallId;
  if (!toolCallId) return cards;
  const { runId } = event;
  const existing = findCard(cards, toolCallId, runId);
  const toolName = event.toolName || result.toolName;
  const toolCall = existing?.toolCall ?? normalizeToolCall({ toolCallId, toolName });
  const isSkipped = isUserRejectedResult(result) || result.skipped !== undefined;
  const nodeLabels = pickToolCallLabels(
    { get: (key) => existing?.nodeLabels.get(key) ?? labels.get(key) },
    toolCall,
    result,
  );
  noteToolCallLabels(nodeLabels, toolCall, result);
  const changed = upsertToolCard(cards, {
    toolCall,
    runId,
    status: result.ok === false && !isSkipped ? 'error' : 'completed',
    order: existing?.order ?? order,
    nodeLabels,
    result,
    error: isSkipped ? undefined : result.error,
  });
  return changesNodes(toolCall) ? refreshApprovalCardLabels(changed, nodeLabels) : changed;
}
