import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type {
  AgentModelOptions,
  AgentRunAttachment,
  AgentRunEvent,
  AgentRunSummary,
  AgentToolCall,
  AgentToolResult,
  ConversationEntry,
  TranscriptEntry,
} from '../../../shared/agent/run.ts';
import type { WorkflowAgentState } from '../state/workflow-agent-state-types.ts';

/** The data of a run that lists show. */
export interface RunHead extends Omit<AgentRunSummary, 'firstUserMessage' | 'pendingToolCallIds'> {
  title: string;
}

/** One turn of a conversation, with everything needed to continue it after a restart. */
export interface AgentRunRecord extends RunHead {
  conversationHistory: ConversationEntry[];
  effectiveMessage: string;
  canvasContext: AgentCanvasContext;
  attachments: AgentRunAttachment[];
  systemPrompt: string;
  modelOptions: RunModelOptions;
  workflowAgentState: WorkflowAgentState;
  events: AgentRunEvent[];
  transcript: TranscriptEntry[];
  pendingToolCalls: Map<string, AgentToolCall>;
  toolResults: Map<string, AgentToolResult>;
  modelSteps: ModelStepRecord[];
  continuationSteps: number;
  userMessageOrder?: number;
}

/** What the window shows of a run. */
export type ShownRun = RunHead &
  Pick<AgentRunRecord, 'conversationHistory' | 'events' | 'transcript'> &
  Partial<Pick<AgentRunRecord, 'modelOptions' | 'pendingToolCalls'>>;

export interface RunModelOptions extends AgentModelOptions {
  /** The user's sign-in token. It is kept in memory only and never written to a file. */
  idToken?: string;
  userId?: string;
}

interface ModelStepRecord {
  finishReason: string;
  usage?: object;
  response?: object;
}
