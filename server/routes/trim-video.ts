/*
 * Passes the posted body to the trimming service and answers with its result as JSON.
 */
import { Router } from 'express';
import { messageOf } from '../../shared/failure.ts';
import { trimVideo } from '../services/video-trim.ts';

export const trimVideoRoutes = ({ videosDir }: { videosDir: string }) =>
  Router().post('/', async (request, response) => {
    try {
      response.json(await trimVideo(videosDir, request.body));
    } catch (error) {
      const { statusCode } = error as { statusCode?: number };
      // An error with its own status is a refusal: it keeps that status and isn't logged. Others
      // become 500.
      const refused = statusCode !== undefined;
      if (!refused) console.error('[Video Trim] Error:', error);
      response
        .status(statusCode ?? 500)
        .json({ error: messageOf(error), ...(!refused && { details: String(error) }) });
    }
  });
