import type { ZodType } from 'zod';

/** What a chat model is told and has said. */
export type ModelMessage =
  | { role: 'user'; content: string | UserPart[] }
  | { role: 'assistant'; content: string | ToolCallPart[] }
  | { role: 'tool'; content: ToolResultPart[] };

export type UserPart =
  | { type: 'text'; text: string }
  /** `data` is a data URL. */
  | { type: 'file'; data: string; mediaType: string; filename?: string };

export interface ToolCallPart {
  type: 'tool-call';
  toolCallId: string;
  toolName: string;
  input: unknown;
}

export interface ToolResultPart {
  type: 'tool-result';
  toolCallId: string;
  toolName: string;
  output: { type: 'json'; value: unknown };
}

export interface ModelTool {
  description: string;
  inputSchema: ZodType;
}

/** What a streamed answer consists of, in the order in which it arrives. */
export type ModelPart =
  /** The request was taken; the model itself has said nothing yet. */
  | { type: 'start' | 'start-step' }
  | { type: 'text-delta'; text: string }
  | { type: 'reasoning-start' | 'reasoning-end'; id: string }
  | { type: 'reasoning-delta'; id: string; text: string }
  /** The model is writing a call, which may take it minutes. */
  | { type: 'tool-input-delta' }
  /** Comes once the model has ended its step. An invalid call has what the model wrote as its input. */
  | (ToolCallPart & { invalid?: true; error?: unknown })
  | { type: 'finish-step'; finishReason: string; usage?: object; response?: object };

export interface ModelRequest {
  system?: string;
  messages: readonly ModelMessage[];
  tools?: Readonly<Record<string, ModelTool>>;
  /** The model has to call this one. */
  forcedTool?: string;
  reasoning?: string;
  temperature?: number;
  maxTokens?: number;
  /** Further fields of the request's body, such as `user` and `metadata`. */
  body?: Record<string, unknown>;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** Called again and again while the request is on its way out, which may take long with pictures. */
  onSending?(): void;
  /** Called with each piece of a streamed answer, also where it holds nothing but a sign of life. */
  onReceiving?(): void;
}

export interface ChatModel {
  stream(request: ModelRequest): AsyncIterable<ModelPart>;
  /** The whole answer at once. */
  answer(request: ModelRequest): Promise<string>;
}

/** A chat model of the gateway, with what each call to it has to carry. */
export interface ManagedAgentModel {
  model: ChatModel;
  userId: string;
  metadata: Record<string, string | number | boolean>;
  headers: Record<string, string>;
}
