/*
 * Answers a POST with a frame taken from a library video and stored as a picture; failures keep
 * their own status.
 */
import { Router } from 'express';
import { extractVideoFrameToLibrary } from '../services/library/freeze-frame.ts';
import { loggingFailures } from './logged-failures.ts';

export const freezeFrameRoutes = (folders: { imagesDir: string; videosDir: string }) =>
  Router().post(
    '/',
    loggingFailures(
      '[Freeze Frame] Error:',
      async ({ body }, response) => {
        // The folders come last, so that fields of the same name in the body can't replace them.
        response.json(await extractVideoFrameToLibrary({ ...body, ...folders }));
      },
      { ownStatus: true },
    ),
  );
