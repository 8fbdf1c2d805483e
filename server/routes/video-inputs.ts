/*
 * Hands posted data to the video input preparation and answers with what it returns.
 */
import { Router } from 'express';
import { prepareVideoInput } from '../services/providers/prepare-video-input.ts';
import { loggingFailures } from './logged-failures.ts';

/** The route that converts inputs for videos that the page orders itself. */
export const videoInputRoutes = () =>
  Router().post(
    '/',
    loggingFailures(
      '[Video Input] Error:',
      async ({ body }, response) => {
        // Any type but 'image' counts as a video, and only a real true marks a source; the string
        // 'true' doesn't.
        const { type, dataUrl, isSource } = body ?? {};
        response.json(
          await prepareVideoInput({
            type: type === 'image' ? 'image' : 'video',
            dataUrl: String(dataUrl),
            isSource: isSource === true,
          }),
        );
      },
      { ownStatus: true },
    ),
  );
