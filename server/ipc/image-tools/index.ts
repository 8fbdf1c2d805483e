import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../shared/failure.ts';
import type { ImageToolEnvelope, ImageToolResult } from '../../../shared/image-tool-answers.ts';
import type { Handlers } from '../../../shared/ipc-contracts.ts';
import { normalizeReveError } from '../../../shared/reve-errors.ts';
import { mediaFoldersOf } from '../../services/library/library-dir.ts';
import { mediaIdOfTask } from '../../services/library/library-paths.ts';
import { readIfSound } from '../../services/library/library-sidecar.ts';
import { saveAssetHistoryItem } from '../../services/library/media-history.ts';
import {
  getManagedProviderCredential,
  getManagedProviderPollingContext,
  onManagedCredentials,
  repairManagedProviderCredentials,
} from '../../services/providers/managed-provider-credentials.ts';
import { cloudBaseUrl } from '../../utils/cloud-base-url.ts';
import type { GetBaseUrl } from '../auth-backend.ts';
import { callLiteLLMImageEdit, type ImageEdit } from './image-edit.ts';
import { releaseManagedUsage, reserveManagedUsage } from './managed-usage.ts';
import { openReservations } from './open-reservations.ts';

interface ToolRequest extends ImageEdit {
  idToken: string;
  timezone?: string;
  /** What the result is called in the media history. */
  name: string;
}

const USUAL_EXTENSION =
  'extend this image naturally, preserving subject, lighting, style, and perspective.';

export type ImageTools = ReturnType<typeof createImageTools>;

/**
 * The tools of the image editor that a service does. Each costs one use of the month's allowance; what
 * it has brought lies in the media history, whether or not anybody still waits for it.
 */
export function createImageTools(libraryDir: string, getCloudBaseUrl: GetBaseUrl) {
  const folders = mediaFoldersOf(libraryDir);
  const reservations = openReservations(libraryDir);
  let running = 0;

  async function callManagedImageTool({
    idToken,
    timezone,
    name,
    ...edit
  }: ToolRequest): Promise<ImageToolResult> {
    const requestId = randomUUID();
    const account = { idToken, timezone, cloudBaseUrl: cloudBaseUrl(getCloudBaseUrl()) };
    let reservationId: string | undefined;
    try {
      ({ reservationId } = await reserveManagedUsage(account, { model: edit.model, requestId }));
      const usage = { requestId, reservationId };
      const credential = getManagedProviderCredential('reve');
      reservations.keep(reservationId, { requestId, userId: credential.userId });
      const picture = await callLiteLLMImageEdit(credential, edit, usage).catch(async (error) => {
        if (error.statusCode !== 401) throw error;
        const { cloudBaseUrl: backendBaseUrl } = account;
        const signIn = { idToken, timezone, backendBaseUrl };
        const repaired = await repairManagedProviderCredentials({ scope: 'reve', ...signIn });
        return callLiteLLMImageEdit(repaired, edit, usage);
      });
      await keepResult(picture.imageDataUrl, name, requestId);
      reservations.settle(reservationId);
      return { ...picture, usageRequestId: requestId, usageReservationId: reservationId };
    } catch (error) {
      if (reservationId) {
        const isReleased = await releaseManagedUsage(account, reservationId);
        if (isReleased) reservations.settle(reservationId);
        else reservations.leave(reservationId);
      }
      throw Object.assign(error as Error, { requestId });
    }
  }

  /** The editor may have given up waiting, or be gone. */
  async function keepResult(data: string, prompt: string, taskId: string) {
    const item = { ...folders, type: 'images', data, prompt, taskId, isPaid: true } as const;
    await saveAssetHistoryItem(item).catch((error) => {
      console.warn('[AI Image Tool] The result is not in the history:', messageOf(error));
    });
  }

  async function executeManagedImageTool(request: ToolRequest): Promise<ImageToolEnvelope> {
    running += 1;
    try {
      return { ok: true, data: await callManagedImageTool(request) };
    } catch (thrown) {
      const { technicalMessage, details, ...error } = normalizeReveError(thrown);
      const { code, statusCode, requestId } = error;
      const record = { code, statusCode, requestId, technicalMessage, details };
      console.error('[AI Image Tool]', record);
      return { ok: false, error };
    } finally {
      running -= 1;
    }
  }

  /** Gives back the uses that brought nothing, and that nobody could give back at the time. */
  async function releaseInterrupted() {
    const { userId } = getManagedProviderCredential('reve');
    const { backendBaseUrl, ...signIn } = getManagedProviderPollingContext();
    for (const { reservationId, requestId } of reservations.leftOf(userId)) {
      const hasResult = readIfSound(folders.imagesDir, mediaIdOfTask(requestId)) !== undefined;
      const account = { ...signIn, cloudBaseUrl: backendBaseUrl };
      if (hasResult || (await releaseManagedUsage(account, reservationId))) {
        reservations.settle(reservationId);
      }
    }
  }
  onManagedCredentials(() => void releaseInterrupted().catch(() => {}));

  const handlers: Handlers = {
    'remove-background': ({ prompt: _, ...request }) =>
      executeManagedImageTool({
        ...request,
        model: 'fal-remove-background',
        prompt: '',
        name: 'Remove Background',
      }),
    upscale: ({ prompt: _, ...request }) =>
      executeManagedImageTool({
        ...request,
        model: 'fal-upscale-crisp',
        prompt: '',
        name: 'Crisp upscale',
      }),
    outpaint: ({ targetAspectRatio, prompt, ...request }) => {
      const wish = prompt ? prompt.trim() : USUAL_EXTENSION;
      return executeManagedImageTool({
        ...request,
        model: 'fal-outpaint-bria',
        prompt: `morlavex_target_aspect_ratio:${targetAspectRatio}\n${wish}`,
        params: { target_aspect_ratio: targetAspectRatio },
        name: prompt?.trim() || 'Outpaint',
      });
    },
  };

  return { handlers, countRunning: () => running };
}
