import type { Request, RequestHandler, Response } from 'express';
import { messageOf } from '../../shared/failure.ts';

/** The parameters of a route that names one document. */
export type OneDocument = { id: string };

/**
 * Answers a failure of the handler with its message, and logs it under the route's own tag. With
 * `ownStatus` the failure's status and code reach the caller; otherwise it is `status`.
 */
export function loggingFailures<Parameters>(
  tag: string,
  handler: (request: Request<Parameters>, response: Response) => void | Promise<void>,
  { ownStatus = false, status = 500 } = {},
): RequestHandler<Parameters> {
  return async (request, response) => {
    try {
      await handler(request, response);
    } catch (error) {
      console.error(tag, error);
      const { statusCode = status, code } = ownStatus
        ? (error as { statusCode?: number; code?: string })
        : {};
      response.status(statusCode).json({ error: messageOf(error), code });
    }
  };
}
