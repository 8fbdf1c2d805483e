import { messageOf } from '../../failure.ts';
import type { ImageToolEnvelope, ImageToolResult } from '../../image-tool-answers.ts';
import type { Handlers } from '../../ipc-contracts.ts';
import { createReveSourceError, normalizeReveError, REVE_ERROR_CODES } from '../../reve-errors.ts';
import { hasTaskEnded } from '../../services/follow-task.ts';
import { createInputReader } from '../data-urls.ts';
import type { LibraryReader, ManagedMediaCredential } from '../options.ts';
import {
  callLiteLLMImageEdit,
  type EditReceiver,
  type ImageEdit,
  imageResponseToDataUrl,
} from './image-edit.ts';
import { releaseManagedUsage, reserveManagedUsage, type UsageAccount } from './managed-usage.ts';
import type { OpenEdit, OpenEdits } from './open-edits.ts';

interface ToolRequest extends ImageEdit {
  idToken: string;
  timezone?: string;
  /** The result's title in the media history. */
  name: string;
}

/** The sign-in of the person who uses a tool. */
export type Person = Pick<ToolRequest, 'idToken' | 'timezone'>;

/** The parts that differ between the desktop application and the browser. */
export interface ImageToolHost extends EditReceiver {
  cloudBaseUrl(): string;
  userId(): string;
  /** Runs before anything is paid. Throws when the edit can't be sent or its picture can't be saved. */
  prepare(edit: ImageEdit, person: Person): Promise<void>;
  credentialFor(model: string): ManagedMediaCredential;
  /** Gets a new key after the gateway has refused the current one. */
  repairCredential(model: string, person: Person): Promise<ManagedMediaCredential>;
  edits: OpenEdits;
  /** Saves the picture in the media history. */
  save(picture: { data: string; prompt: string; taskId: string }): Promise<{ url: string }>;
  readLibraryAsset?: LibraryReader;
  /** Whether the window still receives answers. */
  isConnected(): boolean;
}

const USUAL_EXTENSION =
  'extend this image naturally, preserving subject, lighting, style, and perspective.';

/** How long a finished picture may be unreachable before its reservation is released. */
const LINK_PATIENCE_MS = 10 * 60_000;
/** How long the record of a saved picture is kept for a second order of the same edit. */
const KEPT_MS = 7 * 24 * 60 * 60_000;

const ageOf = ({ startedAt }: OpenEdit) => Date.now() - Date.parse(startedAt);

const mayStillCome = (open: OpenEdit, error: unknown) =>
  open.link && !hasTaskEnded(error) && ageOf(open) < LINK_PATIENCE_MS;

/**
 * Runs the image editor's paid tools. Each edit costs one use of the monthly allowance and is recorded
 * before it is sent. When the same edit is ordered again after a crash, a picture that was already paid
 * for is returned without another use. Uses without a result are released.
 */
export function createImageTools(host: ImageToolHost) {
  const { edits } = host;
  const readLibrary = createInputReader(host.readLibraryAsset);
  const underWay = new Map<string, Promise<ImageToolResult>>();

  const accountOf = ({ idToken, timezone }: Person): UsageAccount => ({
    idToken,
    timezone,
    cloudBaseUrl: host.cloudBaseUrl(),
  });
  const editsOf = (userId: string) => edits.list().filter((edit) => edit.userId === userId);

  /** An order of an edit that is already running gets the result of the running one. */
  async function callManagedImageTool(request: ToolRequest): Promise<ImageToolResult> {
    const userId = host.userId();
    const wish = await wishOf(userId, request);
    const running = underWay.get(wish);
    if (running) return running;
    const order = (async () =>
      (await findEarlierResult(userId, wish, request)) ?? run(userId, wish, request))();
    underWay.set(wish, order);
    return order.finally(() => underWay.delete(wish));
  }

  async function run(userId: string, wish: string, request: ToolRequest): Promise<ImageToolResult> {
    const { idToken, timezone, name, ...edit } = request;
    const person = { idToken, timezone };
    const requestId = crypto.randomUUID();
    const startedAt = new Date().toISOString();
    let open: OpenEdit = { requestId, userId, wish, name, startedAt };
    const note = (change: Partial<OpenEdit>) => {
      open = { ...open, ...change };
      remember(open);
    };

    async function order() {
      edits.write(open);
      try {
        const { model } = edit;
        const { reservationId } = await reserveManagedUsage(accountOf(person), {
          model,
          requestId,
        });
        note({ reservationId });
        const usage = { requestId, reservationId };
        const send = (credential: ManagedMediaCredential) =>
          callLiteLLMImageEdit(credential, edit, usage, {
            askGateway: host.askGateway,
            fetchLink: host.fetchLink,
            onLink: (link) => note({ link }),
          });
        const picture = await send(host.credentialFor(model)).catch(async (error) => {
          if (error.statusCode !== 401 || open.link) throw error;
          return send(await host.repairCredential(model, person));
        });
        await savePicture(open, picture.imageDataUrl, host.isConnected);
        return { ...picture, usageRequestId: requestId, usageReservationId: reservationId };
      } catch (error) {
        if (!mayStillCome(open, error)) await releaseUsage(open, person);
        throw error;
      }
    }

    try {
      await host.prepare(edit, person);
      return (await edits.runExclusively(requestId, order))!;
    } catch (error) {
      throw Object.assign(error as Error, { requestId });
    }
  }

  /** Returns the picture of an earlier order of the same edit that never reached the person. */
  async function findEarlierResult(
    userId: string,
    wish: string,
    person: Person,
  ): Promise<ImageToolResult | undefined> {
    const isPaid = (edit: OpenEdit) => edit.wish === wish && (edit.link || edit.resultUrl);
    const open = editsOf(userId).find(isPaid);
    if (!open) return undefined;
    const { requestId, reservationId = '' } = open;
    try {
      const imageDataUrl = await pictureOf(open);
      await savePicture(open, imageDataUrl, host.isConnected);
      return { imageDataUrl, usageRequestId: requestId, usageReservationId: reservationId };
    } catch (error) {
      if (mayStillCome(open, error)) throw Object.assign(error as Error, { requestId });
      await releaseUsage(open, person);
      return undefined;
    }
  }

  async function pictureOf({ resultUrl, link }: OpenEdit) {
    if (!resultUrl) return imageResponseToDataUrl({ url: link }, host);
    try {
      const { mediaType, base64 } = await readLibrary(resultUrl);
      return `data:${mediaType};base64,${base64}`;
    } catch (cause) {
      // The person may have deleted it.
      const { INVALID_OUTPUT } = REVE_ERROR_CODES;
      throw createReveSourceError(INVALID_OUTPUT, messageOf(cause), { taskEnded: true, cause });
    }
  }

  /** Saves the picture. Its record is removed only when the person receives the picture. */
  async function savePicture(open: OpenEdit, data: string, isConnected: () => boolean) {
    const { requestId, name, link } = open;
    let { resultUrl } = open;
    try {
      resultUrl ??= (await host.save({ data, prompt: name, taskId: requestId })).url;
    } catch (error) {
      console.warn('[AI Image Tool] The result is not in the history:', messageOf(error));
    }
    if (isConnected() && (resultUrl || !link)) edits.forget(requestId);
    else remember({ ...open, resultUrl });
  }

  /** Releases the reservation. If that fails, the record stays and `finishInterrupted` tries again. */
  async function releaseUsage({ requestId, reservationId, resultUrl }: OpenEdit, person: Person) {
    const isDone =
      !reservationId || resultUrl || (await releaseManagedUsage(accountOf(person), reservationId));
    if (isDone) edits.forget(requestId);
  }

  /** Updates a record after the edit was paid for, when a full disk must not stop the edit. */
  function remember(edit: OpenEdit) {
    try {
      edits.write(edit);
    } catch (error) {
      console.warn('[AI Image Tool] The record of an edit was not kept:', messageOf(error));
    }
  }

  /** Finishes the edits that a crash interrupted: fetches their pictures or releases their uses. */
  async function finishInterrupted(person: Person) {
    const settle = ({ requestId }: OpenEdit) =>
      edits.runExclusively(requestId, async () => {
        const open = edits.list().find((edit) => edit.requestId === requestId);
        if (!open) return;
        if (open.resultUrl) {
          if (ageOf(open) > KEPT_MS) edits.forget(requestId);
        } else if (open.link) {
          await fetchInterrupted(open, person);
        } else {
          await releaseUsage(open, person);
        }
      });
    await Promise.all(editsOf(host.userId()).map(settle));
  }

  async function fetchInterrupted(open: OpenEdit, person: Person) {
    try {
      await savePicture(open, await pictureOf(open), () => false);
    } catch (error) {
      if (!mayStillCome(open, error)) await releaseUsage(open, person);
    }
  }

  async function executeManagedImageTool(request: ToolRequest): Promise<ImageToolEnvelope> {
    try {
      return { ok: true, data: await callManagedImageTool(request) };
    } catch (thrown) {
      const { technicalMessage, details, ...error } = normalizeReveError(thrown);
      const { code, statusCode, requestId } = error;
      console.error('[AI Image Tool]', { code, statusCode, requestId, technicalMessage, details });
      return { ok: false, error };
    }
  }

  const handlers: Pick<Handlers, 'remove-background' | 'upscale' | 'outpaint'> = {
    'remove-background': ({ imageDataUrl, idToken, timezone }) =>
      executeManagedImageTool({
        imageDataUrl,
        idToken,
        timezone,
        model: 'fal-remove-background',
        prompt: '',
        name: 'Remove Background',
      }),
    upscale: ({ imageDataUrl, idToken, timezone }) =>
      executeManagedImageTool({
        imageDataUrl,
        idToken,
        timezone,
        model: 'fal-upscale-crisp',
        prompt: '',
        name: 'Crisp upscale',
      }),
    outpaint: ({ imageDataUrl, idToken, timezone, targetAspectRatio, prompt }) => {
      const wish = prompt ? prompt.trim() : USUAL_EXTENSION;
      return executeManagedImageTool({
        imageDataUrl,
        idToken,
        timezone,
        model: 'fal-outpaint-bria',
        prompt: `morlavex_target_aspect_ratio:${targetAspectRatio}\n${wish}`,
        params: { target_aspect_ratio: targetAspectRatio },
        name: prompt?.trim() || 'Outpaint',
      });
    },
  };

  return { handlers, finishInterrupted, countRunning: () => underWay.size };
}

async function wishOf(userId: string, { model, prompt, imageDataUrl }: ImageEdit) {
  const text = new TextEncoder().encode([userId, model, prompt, imageDataUrl].join('\n'));
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', text));
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
}
