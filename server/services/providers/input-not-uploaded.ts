import { Failure } from '../../../shared/failure.ts';
import { NEVER_REACHED } from '../../../shared/services/paid-request.ts';

interface RefusedUpload {
  statusCode: number;
  /** The service's own answer, which is that to any order when its account lacks something. */
  providerError?: unknown;
}

/**
 * The error for an input that a service didn't receive. Inputs are uploaded before the order. Without
 * a refusal, the service gave no answer.
 */
export const inputNotUploaded = (service: string, cause: unknown, refusal?: RefusedUpload) =>
  new Failure(
    `An input couldn't be uploaded to ${service}, so nothing was ordered.${refusal ? '' : ' Check your connection and try again.'}`,
    refusal ? { ...refusal, cause } : { ...NEVER_REACHED, cause },
  );
