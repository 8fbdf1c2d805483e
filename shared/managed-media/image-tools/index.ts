import type { ImageToolEnvelope, ImageToolResult } from '../../image-tool-answers.ts';
import type { Handlers } from '../../ipc-contracts.ts';
import { normalizeReveError } from '../../reve-errors.ts';
import { createEarlierEdits } from './earlier-edits.ts';
import { createEditEndings } from './edit-endings.ts';
import type { ImageEdit } from './image-edit.ts';
import type { ImageToolHost, ToolRequest } from './image-tool-host.ts';
import { orderEdit } from './order-edit.ts';

const USUAL_EXTENSION =
  'extend this image naturally, preserving subject, lighting, style, and perspective.';

/**
 * Runs the image editor's paid tools. Each edit costs one use of the monthly allowance and is recorded
 * before it is sent. When the same edit is ordered again after a crash, a picture that was already paid
 * for is returned without another use. Uses without a result are released.
 */
export function createImageTools(host: ImageToolHost) {
  const endings = createEditEndings(host);
  const { findResult, finishInterrupted } = createEarlierEdits(host, endings);
  const underWay = new Map<string, Promise<ImageToolResult>>();

  /** An order of an edit that is already running gets the result of the running one. */
  async function callManagedImageTool(request: ToolRequest): Promise<ImageToolResult> {
    const userId = host.userId();
    const wish = await wishOf(userId, request);
    const running = underWay.get(wish);
    if (running) return running;
    const order = (async () =>
      (await findResult(userId, wish, request)) ??
      orderEdit(host, endings, { userId, wish }, request))();
    underWay.set(wish, order);
    return order.finally(() => underWay.delete(wish));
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
    'remove-background': (picture) =>
      executeManagedImageTool({
        ...picture,
        model: 'fal-remove-background',
        prompt: '',
        name: 'Remove Background',
      }),
    upscale: (picture) =>
      executeManagedImageTool({
        ...picture,
        model: 'fal-upscale-crisp',
        prompt: '',
        name: 'Crisp upscale',
      }),
    outpaint: ({ targetAspectRatio, prompt, ...picture }) => {
      const wish = prompt ? prompt.trim() : USUAL_EXTENSION;
      return executeManagedImageTool({
        ...picture,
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
