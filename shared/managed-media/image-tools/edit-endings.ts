import { messageOf } from '../../failure.ts';
import { createReveSourceError, REVE_ERROR_CODES } from '../../reve-errors.ts';
import { hasTaskEnded } from '../../services/follow-task.ts';
import { createInputReader } from '../data-urls.ts';
import { imageResponseToDataUrl } from './image-edit.ts';
import type { ImageToolHost, Person } from './image-tool-host.ts';
import { releaseManagedUsage, type UsageAccount } from './managed-usage.ts';
import type { OpenEdit } from './open-edits.ts';

/** How long a finished picture may be unreachable before its reservation is released. */
const LINK_PATIENCE_MS = 10 * 60_000;

export const ageOf = ({ startedAt }: OpenEdit) => Date.now() - Date.parse(startedAt);

const mayStillCome = (open: OpenEdit, error: unknown) =>
  open.link && !hasTaskEnded(error) && ageOf(open) < LINK_PATIENCE_MS;

export type EditEndings = ReturnType<typeof createEditEndings>;

/** Ends a recorded edit: with a saved picture, or with the release of its use. */
export function createEditEndings(host: ImageToolHost) {
  const { edits } = host;
  const readLibrary = createInputReader(host.readLibraryAsset);

  const accountOf = ({ idToken, timezone }: Person): UsageAccount => ({
    idToken,
    timezone,
    cloudBaseUrl: host.cloudBaseUrl(),
  });

  /** Updates a record after the edit was paid for, when a full disk must not stop the edit. */
  function remember(edit: OpenEdit) {
    try {
      edits.write(edit);
    } catch (error) {
      console.warn('[AI Image Tool] The record of an edit was not kept:', messageOf(error));
    }
  }

  /** Releases the reservation. If that fails, the record stays, and this is tried again at the next start. */
  async function releaseUsage({ requestId, reservationId, resultUrl }: OpenEdit, person: Person) {
    const isDone =
      !reservationId || resultUrl || (await releaseManagedUsage(accountOf(person), reservationId));
    if (isDone) edits.forget(requestId);
  }

  return {
    accountOf,
    remember,
    releaseUsage,

    /** Releases the use of a failed edit, unless its picture may still come. Answers whether it may. */
    async awaitsPicture(open: OpenEdit, error: unknown, person: Person) {
      if (mayStillCome(open, error)) return true;
      await releaseUsage(open, person);
      return false;
    },

    async fetchPicture({ resultUrl, link }: OpenEdit) {
      if (!resultUrl) return imageResponseToDataUrl({ url: link }, host);
      try {
        const { mediaType, base64 } = await readLibrary(resultUrl);
        return `data:${mediaType};base64,${base64}`;
      } catch (cause) {
        // The person may have deleted it.
        const { INVALID_OUTPUT } = REVE_ERROR_CODES;
        throw createReveSourceError(INVALID_OUTPUT, messageOf(cause), { taskEnded: true, cause });
      }
    },

    /** Saves the picture. Its record is removed only when the person receives the picture. */
    async savePicture(open: OpenEdit, data: string, isConnected: () => boolean) {
      const { requestId, name, link } = open;
      let { resultUrl } = open;
      try {
        resultUrl ??= (await host.save({ data, prompt: name, taskId: requestId })).url;
      } catch (error) {
        console.warn('[AI Image Tool] The result is not in the history:', messageOf(error));
      }
      if (isConnected() && (resultUrl || !link)) edits.forget(requestId);
      else remember({ ...open, resultUrl });
    },
  };
}
