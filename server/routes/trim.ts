import { Router } from 'express';
import { messageOf } from '../../shared/failure.ts';
import { type TrimmedKind, trimMedia, trimTitles } from '../services/library/media-trim.ts';

export const trimRoutes = (kind: TrimmedKind, folder: string) =>
  Router().post('/', async (request, response) => {
    try {
      const { [`${kind}Url`]: sourceUrl, ...range } = request.body ?? {};
      response.json(await trimMedia(kind, folder, sourceUrl, range));
    } catch (error) {
      const { statusCode } = error as { statusCode?: number };
      const refused = statusCode !== undefined;
      if (!refused) console.error(`[${trimTitles[kind]} Trim] Error:`, error);
      response
        .status(statusCode ?? 500)
        .json({ error: messageOf(error), ...(!refused && { details: String(error) }) });
    }
  });
