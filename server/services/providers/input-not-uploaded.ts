import { Failure } from '../../../shared/failure.ts';

/**
 * The error for an input that a service didn't receive. Inputs are uploaded before the order. Without
 * a status, the service gave no answer.
 */
export const inputNotUploaded = (service: string, cause: unknown, statusCode?: number) =>
  new Failure(
    `An input couldn't be uploaded to ${service}, so nothing was ordered.${statusCode ? '' : ' Check your connection and try again.'}`,
    statusCode ? { statusCode, cause } : { code: 'SERVICE_UNREACHABLE', statusCode: 503, cause },
  );
