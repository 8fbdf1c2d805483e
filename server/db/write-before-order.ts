import { Failure } from '../../shared/failure.ts';

const SQLITE_FULL = 13;

/**
 * Runs a write that has to succeed before a paid order is sent. On a full disk the error says that
 * nothing was ordered.
 */
export function writeBeforeOrder<Result>(write: () => Result): Result {
  try {
    return write();
  } catch (error) {
    if (!isDiskFull(error)) throw error;
    throw new Failure('The disk is full. Nothing was ordered.', {
      code: 'ENOSPC',
      statusCode: 507,
      cause: error,
    });
  }
}

function isDiskFull(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { code, errcode, cause } = error as Failure;
  return code === 'ENOSPC' || errcode === SQLITE_FULL || isDiskFull(cause);
}
