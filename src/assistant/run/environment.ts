import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import type { ModelTagEntry } from '../../../shared/model-tags.ts';
import type { CallOrigin, CallTarget } from '../../agents/canvas-tools.ts';
import type { AskedNodes } from '../../agents/tools/asked-nodes.ts';
import type { CallReview } from '../../agents/tools/call-reviews.ts';
import type { StreamListener } from '../../backend/stream-listener.ts';
import type { AssistantStorage } from './stored-list.ts';

/** Everything that the assistant uses of its window. Tests replace it. */
export interface AssistantEnvironment {
  fetch(path: string, request?: RequestInit): Promise<Response>;
  /** Listens to the events under a path, until the returned function is called. */
  openEventSource(path: string, listener: StreamListener): () => void;
  getIdToken(): Promise<string | null>;
  /**
   * Whether each run has to send the sign-in token. Without a shell, a restarted backend has lost it.
   */
  mustBringSignIn?: boolean;
  /** Whether the account has agreed to how the assistant handles data. */
  hasAgreed(): boolean;
  modelTags(): readonly ModelTagEntry[];
  /** Storage that outlasts the window. */
  storage: AssistantStorage;
  /** Access to the open canvas. */
  canvasAccess: CanvasAccess;
  onRunCompleted?(): void;
}

export interface CanvasAccess {
  /** The open project; undefined for a canvas that was never saved. */
  openProject(): CallTarget | undefined;
  ensureProjectSaved(): Promise<CallTarget>;
  /** Describes the canvas for the language model. */
  describe(): Promise<AgentCanvasContext>;
  /** Called with the description that a run gets, and with the nodes that are attached to its message. */
  noteShownCanvas(context: AgentCanvasContext, attachedIds: readonly string[]): void;
  /** Runs a tool on the canvas, if it is still the one that the call is for. */
  executeToolCall(call: AgentToolCall, origin: CallOrigin): Promise<AgentToolResult>;
  /** Finds out whether the call is worth asking the person about, and what the question is about. */
  reviewCall(call: AgentToolCall, runId: string): CallReview;
  /** All nodes that a call would delete or generate, even if the assistant hasn't named them. */
  findConcernedNodes(
    call: AgentToolCall,
    runId: string,
    asked?: AskedNodes,
  ): { nodes: readonly { id: string }[] };
  restoreClientRefs(refs: Readonly<Record<string, string>>): void;
  /** Tells the canvas tools about a call that the backend has refused or an earlier window has run. */
  recallToolCall(call: AgentToolCall, runId: string, result: AgentToolResult): void;
  /** Saves the canvas; throws when that fails. */
  saveChange(): Promise<void>;
}
