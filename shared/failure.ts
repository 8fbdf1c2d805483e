export interface FailureDetails {
  code?: string;
  statusCode?: number;
  cause?: unknown;
  /** More fields that travel with the error, such as `retryAfterMs` or `payload`. */
  [field: string]: unknown;
}

/** The error class for every failure that has a code or an HTTP status. */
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

/** The error for a request that nobody can carry out as it is. */
export const invalidRequest = (message: string, cause?: unknown) =>
  new Failure(message, { code: 'VALIDATION_ERROR', statusCode: 400, cause });

/** The message of a thrown value, whether it is an `Error` or not. */
export const messageOf = (thrown: unknown) =>
  thrown instanceof Error ? thrown.message : String(thrown ?? '');
