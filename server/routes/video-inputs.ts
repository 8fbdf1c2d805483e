import { Router } from 'express';
import { prepareVideoInput } from '../services/providers/prepare-video-input.ts';
import { loggingFailures } from './logged-failures.ts';

/** Makes an input ready for a clip that the page orders itself. */
export const videoInputRoutes = () =>
  Router().post(
    '/',
    loggingFailures('[Video Input] Error:', async ({ body }, response) => {
      const { type, dataUrl, isSource } = body ?? {};
      response.json(
        await prepareVideoInput({
          type: type === 'image' ? 'image' : 'video',
          dataUrl: String(dataUrl),
          isSource: isSource === true,
        }),
      );
    }),
  );
