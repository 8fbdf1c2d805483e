/*
 * Carries one paid edit from its preparation to the saved picture. The host's checks run first,
 * while there is no record yet; then the record is stored, a use is reserved, and the edit is sent
 * with both ids. The variable open holds the current state of the record, and a reservation id or
 * link is noted as soon as it arrives, so that an interrupted edit can be taken up later. Failures
 * after the record is stored pass through the endings before the caller sees them.
 */
import type { ImageToolResult } from '../../image-tool-answers.ts';
import { generationCancelled } from '../../services/follow-task.ts';
import type { ManagedMediaCredential } from '../options.ts';
import type { EditEndings } from './edit-endings.ts';
import { callLiteLLMImageEdit } from './image-edit.ts';
import type { ImageToolHost, ToolRequest } from './image-tool-host.ts';
import { reserveManagedUsage } from './managed-usage.ts';
import type { OpenEdit } from './open-edits.ts';

/** Records an edit, reserves a use of the allowance for it, sends it, and saves its picture. */
export async function orderEdit(
  host: ImageToolHost,
  endings: EditEndings,
  { userId, wish }: Pick<OpenEdit, 'userId' | 'wish'>,
  { idToken, timezone, name, ...edit }: ToolRequest,
): Promise<ImageToolResult> {
  const { model } = edit;
  const person = { idToken, timezone };
  const requestId = crypto.randomUUID();
  const startedAt = new Date().toISOString();
  let open: OpenEdit = { requestId, userId, wish, name, startedAt };
  const note = (change: Partial<OpenEdit>) => {
    open = { ...open, ...change };
    endings.remember(open);
  };

  /** Whoever signs in meanwhile would pay for the edit. */
  function requireSameAccount() {
    if (userId && host.userId() !== userId) throw generationCancelled();
  }

  async function order() {
    // This stands before the try: when the record can't be stored, the edit ends with nothing
    // reserved and nothing to settle.
    host.edits.write(open);
    try {
      const account = endings.accountOf(person);
      const { reservationId } = await reserveManagedUsage(account, { model, requestId });
      note({ reservationId });
      const usage = { requestId, reservationId };
      const send = (credential: ManagedMediaCredential) =>
        callLiteLLMImageEdit(credential, edit, usage, {
          askGateway: host.askGateway,
          fetchLink: host.fetchLink,
          onLink: (link) => note({ link }),
        });
      requireSameAccount();
      const picture = await send(host.credentialFor(model)).catch(async (error) => {
        // A refused key is replaced once, and only while no link is noted. A link means that a
        // picture already exists, so sending again would order a second one.
        if (error.statusCode !== 401 || open.link) throw error;
        requireSameAccount();
        return send(await host.repairCredential(model, person));
      });
      await endings.savePicture(open, picture.imageDataUrl, host.isConnected);
      return { ...picture, usageRequestId: requestId, usageReservationId: reservationId };
    } catch (error) {
      await endings.awaitsPicture(open, error, person);
      throw error;
    }
  }

  try {
    await host.prepare(edit, person);
    // The result is undefined only when other work holds the same id, and this id was made just
    // now.
    return (await host.edits.runExclusively(requestId, order))!;
  } catch (error) {
    throw Object.assign(error as Error, { requestId });
  }
}
