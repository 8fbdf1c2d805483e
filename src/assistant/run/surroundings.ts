import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import type { ModelTagEntry } from '../../../shared/model-tags.ts';
import type { CallOrigin, CallTarget } from '../../agents/canvas-tools.ts';
import type { StreamListener } from '../../backend/stream-listener.ts';
import type { AssistantStorage } from './kept-list.ts';

/** What the assistant's client needs of the window around it. */
export interface Surroundings {
  fetch(path: string, request?: RequestInit): Promise<Response>;
  /** Follows the events under a path until the returned function is called. */
  openEventSource(path: string, listener: StreamListener): () => void;
  getIdToken(): Promise<string | null>;
  /** Without a shell a restarted backend knows nobody's sign-in. */
  mustBringSignIn?: boolean;
  /** Whether the account has agreed to what the assistant does with data. */
  hasAgreed(): boolean;
  modelTags(): readonly ModelTagEntry[];
  /** Outlives the window. */
  storage: AssistantStorage;
  /** The open canvas. */
  hands: CanvasHands;
  onRunStarted?(run: { workflowId: string; prompt: string }): void;
  onRunCompleted?(): void;
}

export interface CanvasHands {
  /** Nothing for a canvas that was never saved. */
  openProject(): CallTarget | undefined;
  ensureProjectSaved(): Promise<CallTarget>;
  /** What the assistant sees. */
  describe(): Promise<AgentCanvasContext>;
  /** Changes or reads the canvas, provided that it is still the one that is meant. */
  executeToolCall(call: AgentToolCall, origin: CallOrigin): Promise<AgentToolResult>;
  restoreClientRefs(refs: Readonly<Record<string, string>>): void;
  /** Reminds it of what a call of a run has done that goes on. */
  recallToolCall(call: AgentToolCall, runId: string, result: AgentToolResult): void;
  /** Brings a change to the disk; fails when it can't. */
  keepChange(): Promise<void>;
}
