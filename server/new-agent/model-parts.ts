import type { ZodType } from 'zod';

/** The messages of a conversation with a chat model. */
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

interface ToolResultPart {
  type: 'tool-result';
  toolCallId: string;
  toolName: string;
  output: { type: 'json'; value: unknown };
}

export interface ModelTool {
  description: string;
  inputSchema: ZodType;
}

/** The parts of a streamed answer, in the order in which they arrive. */
export type ModelPart =
  /** The gateway has accepted the request, but the model hasn't answered yet. */
  | { type: 'start' | 'start-step' }
  | { type: 'text-delta'; text: string }
  | { type: 'reasoning-start' | 'reasoning-end'; id: string }
  | { type: 'reasoning-delta'; id: string; text: string }
  /** The model is writing the arguments of a tool call, which may take minutes. */
  | { type: 'tool-input-delta' }
  /**
   * A complete tool call, sent after the model has finished its step. The input of an invalid one
   * is what the model wrote.
   */
  | (ToolCallPart & { invalid?: true; error?: unknown })
  | { type: 'finish-step'; finishReason: string; usage?: object; response?: object };

export interface ModelRequest {
  system?: string;
  messages: readonly ModelMessage[];
  tools?: Readonly<Record<string, ModelTool>>;
  /** The name of a tool that the model must call. */
  forcedTool?: string;
  /**
   * Whether the model can't call a tool. The tools are listed anyway, since some gateways refuse a
   * conversation with calls of tools that they don't know.
   */
  mustSpeak?: boolean;
  reasoning?: string;
  temperature?: number;
  maxTokens?: number;
  /** More fields for the request's body, such as `user` and `metadata`. */
  body?: Record<string, unknown>;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** Called repeatedly while the request is being sent, which may take long with pictures. */
  onSending?(): void;
  /** Called for each piece of a streamed answer, even if it contains no text. */
  onReceiving?(): void;
}

export interface ChatModel {
  stream(request: ModelRequest): AsyncIterable<ModelPart>;
  /** Returns the whole answer at once. */
  answer(request: ModelRequest): Promise<string>;
}

/** A chat model of the gateway, with the data that each request to it must contain. */
export interface ManagedAgentModel {
  model: ChatModel;
  userId: string;
  metadata: Record<string, string | number | boolean>;
  headers: Record<string, string>;
}
