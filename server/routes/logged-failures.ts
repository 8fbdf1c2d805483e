import type { Request, RequestHandler, Response } from 'express';
import { sentenceOf } from '../../shared/failure-text.ts';

/** The parameters of a route with a document's id. */
export type OneDocument = { id: string };

/**
 * Wraps a route's handler: an error is logged with the tag and answered with its sentence. With
 * `ownStatus`, the answer has the error's own status and code, otherwise `status`.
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
      response.status(statusCode).json({ error: sentenceOf(error), code });
    }
  };
}
