export interface FailureDetails {
  code?: string;
  statusCode?: number;
  cause?: unknown;
  /** Further fields that travel with the error, such as `retryAfterMs` or an answer's `payload`. */
  [field: string]: unknown;
}

/** The error that every module throws for a failure with a code or a status. */
export class Failure extends Error {
  declare code?: string;
  declare statusCode?: number;
  [field: string]: unknown;

  constructor(message: string, { cause, ...fields }: FailureDetails = {}) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'Failure';
    Object.assign(this, fields);
  }
}

/** The message of anything that was thrown. */
export const messageOf = (thrown: unknown) =>
  thrown instanceof Error ? thrown.message : String(thrown ?? '');
