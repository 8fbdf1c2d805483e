/**
 * The answer to a request: a value or a failure. Failures are sent as data, because a thrown error
 * would lose its code and status on the way.
 */
export type Envelope<Value> = { ok: true; value: Value } | IpcErrorRecord;

export interface IpcErrorRecord {
  ok: false;
  channel: string;
  code: string;
  statusCode: number;
  message: string;
  details: SafeErrorMetadata;
  timestamp: string;
}

/**
 * The answer to a refused sign-in or account request, which is sent as data inside an ok envelope.
 */
export interface AuthErrorAnswer {
  __authError: Pick<IpcErrorRecord, 'message' | 'code' | 'statusCode'>;
}

export interface SafeErrorMetadata {
  /** The reason that the provider gave, without private data. */
  providerMessage?: string;
  code?: string;
  statusCode?: number;
  retryAfterMs?: number;
  limit?: number;
  resetAt?: string;
}
