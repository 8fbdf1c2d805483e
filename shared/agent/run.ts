import type { VideoMode, WorkflowNode } from '../workflow-node.ts';
import type { AgentCanvasContext, ReadableImageEntry } from './canvas-context.ts';

export type AgentRunStatus =
  | 'queued'
  | 'running'
  | 'waiting_for_tool_results'
  | 'waiting_for_generation'
  | 'completed'
  | 'failed'
  | 'cancelled';

const finished: readonly AgentRunStatus[] = ['completed', 'failed', 'cancelled'];

/** A finished run never changes again. */
export const isFinishedRunStatus = (status: AgentRunStatus) => finished.includes(status);
export const isActiveRunStatus = (status: AgentRunStatus) => !isFinishedRunStatus(status);

/**
 * The message for a run that ended because its process was killed. It tells people to ask the
 * assistant to go on, because sending the same request again may pay again for finished results.
 */
export const RUN_WAS_INTERRUPTED =
  'The assistant was interrupted before it was through. Ask it to go on; your canvas changes are preserved.';

/** The message for an answer that has reached the greatest length the model may write. */
export const ANSWER_WAS_CUT_OFF = 'The answer got too long and breaks off here.';

/** The window's request to start a run: one turn of a conversation about one canvas. */
export interface AgentRunRequest {
  workflowId: string;
  workflowTitle: string;
  chatId: string;
  message: string;
  /** For an edited message: the run of the earlier one, which no longer counts. */
  replacesRunId?: string;
  canvasContext: AgentCanvasContext;
  attachments: AgentRunAttachment[];
  idToken: string | null;
  modelOptions: AgentModelOptions;
}

export interface AgentModelOptions {
  reasoning?: string;
  /** Use more reasoning, at a higher cost. */
  dazoRedaring?: boolean;
  modelName?: string;
  /** Whether deleting and generating need the person's approval. */
  toolPermissionMode?: 'request' | 'auto';
  timezone?: string;
}

export interface AgentRunAttachment {
  id?: string;
  nodeId?: string;
  kind?: string;
  name?: string;
  mediaType?: string;
  description?: string;
  variantIndex?: number;
  variantCount?: number;
  previewUrl?: string;
  previewUrls?: string[];
  previewKind?: 'image' | 'video' | 'audio';
  imageUrls?: string[];
  videoUrl?: string;
  audioUrl?: string;
}

/** The settings that the person named in the message. */
export interface TurnIntent {
  imageModel?: string;
  videoModel?: string;
  videoDuration?: number;
  aspectRatio?: string;
  resolution?: string;
  videoMode?: VideoMode;
  generateAudio?: boolean;
  /**
   * All values of a setting of which the message names several. Only the assistant can tell which
   * node each is meant for.
   */
  named?: Partial<Record<NamedControl, readonly string[]>>;
  /** The settings that the message clearly wishes for a single node. */
  certain?: readonly NamedControl[];
}

export type NamedControl =
  'imageModel' | 'videoModel' | 'videoDuration' | 'aspectRatio' | 'resolution';

/** The possible verdicts on a generated take. */
export const TAKE_VERDICTS = [
  'keep',
  'fix_in_post',
  'edit',
  'reroll',
  'rewrite',
  'needs_human_review',
] as const;
export type TakeVerdict = (typeof TAKE_VERDICTS)[number];

/**
 * The message brings a document, which can hold a stranger's orders; it declines a generation; or it asks for
 * something else than another take of what is finished.
 */
export type MessageDoubt = 'document' | 'declined' | 'no-new-take';

export interface AgentToolCall {
  toolCallId: string;
  toolName: string;
  input: unknown;
  /** True when the window runs the tool and the backend waits for the result. */
  frontendExecuted: boolean;
  requiresApproval?: boolean;
  /** The number of the model's answer that contains the call. */
  step?: number;
  /** For orders and deletions: why the message may not want them. */
  doubt?: MessageDoubt;
  /** For orders: the ids of the pictures that are attached to the message. */
  attachedPictures?: string[];
  /** The models in the call that the person has not asked for. Changed nodes keep theirs. */
  unaskedModels?: string[];
  turnIntent?: TurnIntent;
  invalid?: boolean;
  error?: string;
  repaired?: boolean;
  repairReason?: string;
  summary?: string;
}

/**
 * The settings that a node really has after a call, which may differ from what the assistant asked
 * for.
 */
export interface AppliedNodeControls extends TurnIntent {
  nodeId: string;
  type: 'Image' | 'Video';
}

export interface AgentToolResult {
  ok: boolean;
  toolCallId: string;
  toolName: string;
  error?: string;
  /**
   * Why a call was not run, if nothing is wrong with it: its work is done already ("needless"), or the
   * assistant has to read or correct something first ("premature").
   */
  skipped?: 'needless' | 'premature';
  suggestions?: unknown;
  summary?: string;
  /** All nodes of the canvas after the call. */
  nodes?: readonly WorkflowNode[];
  /** The ids of the created nodes, by the names (`clientRef`) that the assistant gave them. */
  createdNodeIds?: Record<string, string>;
  appliedOperations?: AppliedOperation[];
  appliedNodeControls?: AppliedNodeControls[];
  warnings?: TransactionWarning[];
  queueRunId?: string;
  queuedNodeIds?: string[];
  skippedNodeIds?: string[];
  images?: ReadableImageEntry[];
  analysis?: string;
  model?: string;
  loadedSkill?: { id: string; [field: string]: unknown };
  loadedSkillIds?: string[];
  projectId?: string;
  projectState?: Record<string, unknown>;
  review?: Record<string, unknown>;
}

export interface AppliedOperation {
  type: string;
  operationIndex: number;
  nodeIds?: string[];
  connections?: { sourceId: string; targetId: string }[];
}

export interface TransactionWarning {
  code: string;
  message: string;
  operationIndex: number;
  /** The nodes that it is about. */
  nodeIds?: readonly string[];
}

export interface AgentModelStatus {
  provider: 'litellm';
  modelName: string;
  baseURL: string;
  apiKeyConfigured: boolean;
  reasoning: string;
  dazoRedaring: boolean;
}

/** The progress of the generations of one queue run. */
export interface GenerationEvidence {
  queueRunId: string;
  status: string;
  terminal: boolean;
  actionRequired: boolean;
  counts: Record<string, number>;
  jobs: { nodeId: string; status: string; resultUrls?: string[]; error?: string }[];
  nextOffset?: number;
}

/** The fields of each type of event, besides those that all events have. */
interface AgentRunEventFields {
  /** `leftOut` says what the assistant doesn't see in this turn, since there was too much of it. */
  run_started: { model: AgentModelStatus; leftOut?: string[] };
  model_request_started: { model: AgentModelStatus; reasoning: string };
  generation_owner: { subject: string; userId: string };
  model_waiting: { elapsedMs: number; detail: string };
  model_stream_transport_started: { partType: string };
  model_stream_started: { partType: string };
  reasoning_start: { id: string };
  reasoning_delta: { id: string; delta: string };
  reasoning_end: { id: string };
  reasoning_unavailable: { reasoning: string; detail: string };
  assistant_delta: { delta: string };
  tool_call: AgentToolCall;
  tool_result: { toolCallId: string; toolName: string; result: AgentToolResult };
  awaiting_tool_results: { pendingToolCallIds: string[] };
  awaiting_generation: GenerationEvidence & { toolCallId: string; detail: string };
  generation_observed: GenerationEvidence & { toolCallId: string; detail: string };
  model_first_event_timeout: { elapsedMs: number; detail: string };
  model_stream_idle_timeout: { elapsedMs: number; detail: string };
  run_error: { error: string };
  run_completed: { status: 'completed' };
  run_cancelled: object;
}
export type AgentRunEventType = keyof AgentRunEventFields;

interface EventStamp {
  runId: string;
  eventId: string;
  createdAt: string;
}

export type NewRunEvent = {
  [Type in AgentRunEventType]: { type: Type } & AgentRunEventFields[Type] & Partial<EventStamp>;
}[AgentRunEventType];

/** An event of a run. The events of a run are kept in the order in which they happened. */
export type AgentRunEvent = NewRunEvent & EventStamp;

export interface ConversationEntry {
  role: 'user' | 'assistant';
  content: string;
  attachments?: AgentRunAttachment[];
}

export interface TranscriptEntry extends ConversationEntry {
  timestamp: string;
}

/** A run as it appears in a list of conversations. */
export interface AgentRunSummary {
  runId: string;
  conversationId: string;
  workflowId: string;
  workflowTitle: string;
  title?: string;
  firstUserMessage?: string;
  status: AgentRunStatus;
  createdAt: string;
  updatedAt: string;
  message: string;
  model: AgentModelStatus;
  pendingToolCallIds: string[];
}

/** A whole run as the window reads it back from the backend. */
export interface AgentRun extends AgentRunSummary {
  events: AgentRunEvent[];
  transcript: TranscriptEntry[];
  conversationHistory: ConversationEntry[];
  /** Whether this run had to ask before deleting and generating. */
  toolPermissionMode?: 'request' | 'auto';
}
