import type { Scene } from './scene.ts';

/** What the stand-in for a language model thinks, says and calls in one step. */
export interface Reply {
  reasoning?: string;
  text?: string;
  /** An input that is a text goes out as it is, so that it need not parse. */
  toolCalls?: { name: string; input: unknown; id?: string }[];
  /** What the model says instead, when it doesn't want to. */
  refusal?: string;
  /** Why the answer ends, where that isn't plain from its content. */
  finishReason?: 'length' | 'content_filter';
  /** Between two words, or after the given one. */
  pauseMs?: number | ((word: number) => number);
  trouble?: Trouble;
}

export type Trouble =
  /** The gateway turns the request away. */
  | { status: number; message: string; type?: string; retryAfter?: number }
  /** Nothing comes after the headers. */
  | 'silence'
  /** Nothing more comes after the first half. */
  | 'stall'
  /** The connection closes after the first half. */
  | 'cut';

/** None skips the step. */
export type Step = Reply | ((scene: Scene) => Reply | undefined);

export interface Conversation {
  /** A wish that opens the conversation as well as its name does. */
  asks?: string;
  /** One for each request of a run; the last is repeated when the run goes on. */
  steps: Step[];
  /** Whether the model ignores that it has to call a certain tool. */
  isStubborn?: true;
}
