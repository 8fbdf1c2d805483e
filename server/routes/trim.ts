/*
 * Builds a POST route that trims one kind of media found in the given folder.
 */
import { Router } from 'express';
import { type TrimmedKind, trimMedia, trimTitles } from '../services/library/media-trim.ts';
import { loggingFailures } from './logged-failures.ts';

export const trimRoutes = (kind: TrimmedKind, folder: string) =>
  Router().post(
    '/',
    loggingFailures(
      `[${trimTitles[kind]} Trim] Error:`,
      async ({ body }, response) => {
        // The kind names the field with the address; the other fields form the range.
        const { [`${kind}Url`]: sourceUrl, ...range } = body ?? {};
        response.json(await trimMedia(kind, folder, sourceUrl, range));
      },
      { ownStatus: true },
    ),
  );
