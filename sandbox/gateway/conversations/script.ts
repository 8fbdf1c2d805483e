import type { Situation } from './scene.ts';

/** One answer of the stand-in for a language model: its reasoning, text and tool calls. */
export interface Reply {
  reasoning?: string;
  text?: string;
  /** The calls. An `input` that is a text is sent unchanged, so that it can be invalid JSON. */
  toolCalls?: { name: string; input: unknown; id?: string }[];
  /** A refusal, which the model sends instead of a text. */
  refusal?: string;
  /** The reason for the end of the answer, when it isn't the normal one. */
  finishReason?: 'length' | 'content_filter';
  /** The pause between two words, or a function that gives the pause after each word. */
  pauseMs?: number | ((word: number) => number);
  trouble?: Trouble;
}

export type Trouble =
  /** The gateway refuses the request with this status. */
  | { status: number; message: string; type?: string; retryAfter?: number }
  /** Nothing is sent after the headers. */
  | 'silence'
  /** Nothing more is sent after the first half. */
  | 'stall'
  /** The connection is closed after the first half. */
  | 'cut';

/** One step of a conversation. A function that returns nothing skips the step. */
export type Step = Reply | ((scene: Situation) => Reply | undefined);

export interface Conversation {
  /** A user's request that starts the conversation, as its name does. */
  asks?: string;
  /** The steps, one for each request of a run. The last one is repeated if the run continues. */
  steps: Step[];
  /** Whether the model ignores that it is forced to call a tool. */
  isStubborn?: true;
}
