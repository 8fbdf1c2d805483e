import type { z } from 'zod';

/** The building blocks of payload contracts. */
export type Kinds = typeof import('./kinds.ts');

/** A table of requests that the page may send, by name. */
export type RequestContracts = Record<
  string,
  {
    /**
     * Builds the payload's contract. A function, because the page and the shell import this table too
     * and must not load the validator.
     */
    payload(kinds: Kinds): z.ZodType;
    /** Only its type is used: `typed<…>()`. */
    answer: unknown;
    delivery: Delivery;
  }
>;

/** What happens to a request when a process crashes or the application closes. */
export interface Delivery {
  /**
   * Whether the request may be sent again when its answer is lost. With `knownBy` it may if the payload
   * has that field: the receiver recognises the repetition by it, so that nothing is done twice.
   */
  mayRepeat: boolean | { knownBy: string };
  /** Whether the shell counts the request as a running generation and asks before closing. */
  isPaidOrder: boolean;
  /** Whether the process that answers the request finishes it before exiting. */
  isAwaitedAtEnd: boolean;
  /** Whether the request writes files, which may take minutes, so that the shell asks before closing. */
  writesFiles?: boolean;
}

/** For requests that can be sent twice without harm. */
export const repeatable: Delivery = { mayRepeat: true, isPaidOrder: false, isAwaitedAtEnd: true };

/** For requests that would be done twice if they were sent twice. */
export const once: Delivery = { mayRepeat: false, isPaidOrder: false, isAwaitedAtEnd: true };

/** For requests that write the person's files. */
export const writingFiles: Delivery = { ...once, writesFiles: true };

/** Gives an entry the type of its answer. */
export const typed = <Answer>() => undefined as Answer;

export const anyObject = (kinds: Kinds) => kinds.anyObject;
export const noFields = ({ fields }: Kinds) => fields({});

export interface Done {
  success: true;
}
