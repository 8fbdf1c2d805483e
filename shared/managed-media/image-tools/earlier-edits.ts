import type { ImageToolResult } from '../../image-tool-answers.ts';
import { ageOf, type EditEndings } from './edit-endings.ts';
import type { ImageToolHost, Person } from './image-tool-host.ts';
import type { OpenEdit } from './open-edits.ts';

/** How long the record of a saved picture is kept for a second order of the same edit. */
const KEPT_MS = 7 * 24 * 60 * 60_000;

/** Takes care of edits whose pictures never reached the person. */
export function createEarlierEdits(host: ImageToolHost, endings: EditEndings) {
  const { edits } = host;
  const editsOf = (userId: string) => edits.list().filter((edit) => edit.userId === userId);

  async function settle({ requestId }: OpenEdit, person: Person) {
    const open = edits.list().find((edit) => edit.requestId === requestId);
    if (!open) return;
    if (open.resultUrl) {
      if (ageOf(open) > KEPT_MS) edits.forget(requestId);
    } else if (open.link) {
      await fetchInterrupted(open, person);
    } else {
      await endings.releaseUsage(open, person);
    }
  }

  async function fetchInterrupted(open: OpenEdit, person: Person) {
    try {
      await endings.savePicture(open, await endings.fetchPicture(open), () => false);
    } catch (error) {
      await endings.awaitsPicture(open, error, person);
    }
  }

  return {
    /** Returns the picture of an earlier order of the same edit, if it was paid for. */
    async findResult(
      userId: string,
      wish: string,
      person: Person,
    ): Promise<ImageToolResult | undefined> {
      const isPaid = (edit: OpenEdit) => edit.wish === wish && (edit.link || edit.resultUrl);
      const open = editsOf(userId).find(isPaid);
      if (!open) return undefined;
      const { requestId, reservationId = '' } = open;
      try {
        const imageDataUrl = await endings.fetchPicture(open);
        await endings.savePicture(open, imageDataUrl, host.isConnected);
        return { imageDataUrl, usageRequestId: requestId, usageReservationId: reservationId };
      } catch (error) {
        if (!(await endings.awaitsPicture(open, error, person))) return undefined;
        throw Object.assign(error as Error, { requestId });
      }
    },

    /** Finishes the edits that a crash interrupted: fetches their pictures or releases their uses. */
    async finishInterrupted(person: Person) {
      const settling = editsOf(host.userId()).map((edit) =>
        edits.runExclusively(edit.requestId, () => settle(edit, person)),
      );
      await Promise.all(settling);
    },
  };
}
