import { Failure } from '../../../shared/failure.ts';

/** Without its media, an edit would become a paid result of something else. */
export function requireReadableMedia(sent: readonly unknown[], read: readonly unknown[]) {
  if (!sent.some(Boolean) || read.some(Boolean)) return;
  throw new Failure('None of the connected media could be read. Connect them again and retry.', {
    statusCode: 400,
  });
}
