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

/** A run that has ended never changes again. */
export const isFinishedRunStatus = (status: AgentRunStatus) => finished.includes(status);
export const isActiveRunStatus = (status: AgentRunStatus) => !isFinishedRunStatus(status);

/**
 * The end of a run whose process was killed: nobody was there to read it. Who says the same words again
 * may pay again for what is there already.
 */
export const RUN_WAS_INTERRUPTED =
  'The assistant was interrupted before it was through. Ask it to go on; your canvas changes are preserved.';

/** What the window asks for: one turn of a conversation about one canvas. */
export interface AgentRunRequest {
  workflowId: string;
  workflowTitle: string;
  chatId: string;
  message: string;
  canvasContext: AgentCanvasContext;
  attachments: AgentRunAttachment[];
  idToken: string | null;
  modelOptions: AgentModelOptions;
}

export interface AgentModelOptions {
  reasoning?: string;
  /** Think harder, and let it cost more. */
  dazoRedaring?: boolean;
  modelName?: string;
  /** Whether deleting and generating wait for the person's word. */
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

/** What the person chose in so many words: it goes before what the model fills in. */
export interface TurnIntent {
  imageModel?: string;
  videoModel?: string;
  videoDuration?: number;
  aspectRatio?: string;
  resolution?: string;
  videoMode?: VideoMode;
  generateAudio?: boolean;
  /** Where several were named, all of them: each may be meant for another node. */
  named?: Partial<Record<NamedControl, readonly (string | number)[]>>;
}

export type NamedControl =
  'imageModel' | 'videoModel' | 'videoDuration' | 'aspectRatio' | 'resolution';

/** What can become of a generated take. */
export const TAKE_VERDICTS = [
  'keep',
  'fix_in_post',
  'edit',
  'reroll',
  'rewrite',
  'needs_human_review',
] as const;
export type TakeVerdict = (typeof TAKE_VERDICTS)[number];

export interface AgentToolCall {
  toolCallId: string;
  toolName: string;
  input: unknown;
  /** Run by the window; the backend waits for the result. */
  frontendExecuted: boolean;
  requiresApproval?: boolean;
  turnIntent?: TurnIntent;
  invalid?: boolean;
  error?: string;
  repaired?: boolean;
  repairReason?: string;
  summary?: string;
}

/** The controls with which a node was left, so that the assistant can tell them from its wishes. */
export interface AppliedNodeControls extends TurnIntent {
  nodeId: string;
  type: 'Image' | 'Video';
}

export interface AgentToolResult {
  ok: boolean;
  toolCallId: string;
  toolName: string;
  error?: string;
  suggestions?: unknown;
  summary?: string;
  /** The whole canvas after the call. */
  nodes?: readonly WorkflowNode[];
  /** The ids of new nodes under the names that the assistant gave them. */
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
}

export interface AgentModelStatus {
  provider: 'litellm';
  modelName: string;
  baseURL: string;
  apiKeyConfigured: boolean;
  reasoning: string;
  dazoRedaring: boolean;
}

/** How far the generations of one queue run have come. */
export interface GenerationEvidence {
  queueRunId: string;
  status: string;
  terminal: boolean;
  actionRequired: boolean;
  counts: Record<string, number>;
  jobs: { nodeId: string; status: string; resultUrls?: string[]; error?: string }[];
  nextOffset?: number;
}

/** The fields of each kind of event, beside those that every event has. */
export interface AgentRunEventFields {
  run_started: { model: AgentModelStatus };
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

/** One thing that happened in a run, in the order in which it happened. */
export type AgentRunEvent = NewRunEvent & EventStamp;

export interface ConversationEntry {
  role: 'user' | 'assistant';
  content: string;
  attachments?: AgentRunAttachment[];
}

export interface TranscriptEntry extends ConversationEntry {
  timestamp: string;
}

/** A run as a list of conversations shows it. */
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

/** A run as the window reads it back. */
export interface AgentRun extends AgentRunSummary {
  events: AgentRunEvent[];
  transcript: TranscriptEntry[];
  conversationHistory: ConversationEntry[];
}
