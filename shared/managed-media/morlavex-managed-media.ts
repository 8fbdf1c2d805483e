import { messageOf } from '../failure.ts';
import type { Fields } from '../fields.ts';
import {
  type ImageGenerationRequest,
  imageGenerationRequest,
  videoGenerationRequest,
} from '../generation-requests.ts';
import { inputTypesOf, type OrderMedia } from '../input-types.ts';
import {
  getMorlavexManagedMediaModel,
  isMorlavexOmniModel,
  type ManagedMediaModel,
  MORLAVEX_PROVIDER_ID,
} from '../morlavex-managed-models.ts';
import { pause } from '../pause.ts';
import { describeDiskWait, isDiskTrouble } from '../services/disk-wait.ts';
import type { OrderWatch } from '../services/paid-request.ts';
import { createInputReader } from './data-urls.ts';
import { createGateway } from './gateway.ts';
import { imageObjectToDataUrl, linkOf, requestImages } from './images.ts';
import { createOmniTasks } from './omni.ts';
import type { ManagedAsset, ManagedMediaOptions } from './options.ts';
import { pollUntilReady } from './polling.ts';
import { reportGeneration } from './reported.ts';
import { createVeoTasks } from './veo.ts';
import { createVideoInputReader } from './video-inputs.ts';

export type { ManagedMediaOptions } from './options.ts';
export { nextManagedVideoPollDelay } from './polling.ts';
export { pinLiteLLMVideoTaskId } from './task-id.ts';

export interface ManagedVideoTask {
  providerTaskId: string;
  providerTaskKind: 'videos' | 'interactions';
}

interface ManagedImageWatch extends OrderWatch {
  /**
   * The id under which the pictures of the answer are saved, so that they can be found after a crash.
   */
  orderId?: string;
  /** Called with the addresses of paid pictures whose data aren't in the answer. */
  onLinks?(links: string[]): void;
}
interface ManagedVideoWatch extends OrderWatch {
  /** Called with the paid task before the first status request. */
  onTask?(task: ManagedVideoTask): void;
}

/**
 * Generates pictures and clips with managed models and saves them in the library. A paid request is
 * sent only once, unless the gateway has refused it. Also runs in the page.
 */
export function createMorlavexManagedMediaClient(options: ManagedMediaOptions) {
  const { sleep = pause } = options;
  const gateway = createGateway(options);
  const readInput = createInputReader(options.readLibraryAsset);
  const readVideoInput = createVideoInputReader(readInput, options);
  const veoTasks = createVeoTasks(gateway, options, readVideoInput);
  const omniTasks = createOmniTasks(gateway, options, readVideoInput, sleep);
  const tasksOf = ({ id }: ManagedMediaModel) => (isMorlavexOmniModel(id) ? omniTasks : veoTasks);

  async function generateImage(payload: object, watch: ManagedImageWatch = {}) {
    const request = imageGenerationRequest.parse(payload);
    const model = requireModel('image', request.imageModel);
    return reportGeneration({ kind: 'image', model: model.id }, options, () =>
      makeImages(model, request, watch),
    );
  }

  async function makeImages(
    model: ManagedMediaModel,
    request: ImageGenerationRequest,
    { onLinks, ...watch }: ManagedImageWatch,
  ) {
    const inputs = await Promise.all((request.imageBase64 ?? []).map(readInput));
    const items = await requestImages(gateway, model, request, inputs, watch);
    const links = items.flatMap((item) => linkOf(item) ?? []);
    if (links.length > 0) onLinks?.(links);
    return finishImages(model, request, items, watch);
  }

  /** Fetches the pictures of an order from an earlier session. */
  const resumeImage = (
    image: { imageModel: string; prompt: string; links: string[] },
    watch?: OrderWatch,
  ) =>
    finishImages(
      requireModel('image', image.imageModel),
      image,
      image.links.map((url) => ({ url })),
      watch,
    );

  /** Fetches and saves the pictures. If some of them fail, the others are still returned. */
  async function finishImages(
    model: ManagedMediaModel,
    order: KnownOrder,
    items: Fields[],
    { orderId, ...watch }: ManagedImageWatch = {},
  ) {
    const metadata = describe(model);
    const resultUrls: string[] = [];
    const losses: unknown[] = [];
    for (const [index, item] of items.entries()) {
      try {
        const data = await pollUntilReady(options, 'Failed to download generated image.', () =>
          imageObjectToDataUrl(item, options),
        );
        const taskId = linkOf(item) ?? (orderId && pictureOfOrder(orderId, index));
        resultUrls.push(
          await savePicture(order, { type: 'images', data, metadata, taskId }, watch),
        );
      } catch (error) {
        losses.push(error);
      }
    }
    const [resultUrl] = resultUrls;
    if (!resultUrl) throw losses[0];
    return {
      resultUrl,
      resultUrls,
      providerGeneration: { ...metadata, statefulEditable: false },
      ...(losses.length > 0 && { missingResults: messageOf(losses[0]) }),
    };
  }

  async function save(
    order: KnownOrder,
    result: Omit<ManagedAsset, 'prompt'>,
    watch: OrderWatch,
  ): Promise<string> {
    const metadata = { ...result.metadata, inputTypes: inputTypesOf(order) };
    try {
      const { url } = await options.saveAsset({ ...result, prompt: order.prompt, metadata });
      return url;
    } catch (error) {
      watch.onStatus?.(describeDiskWait(error));
      throw error;
    }
  }

  /**
   * Saves a picture, which may be nowhere else. It waits for a disk that takes no files as long as the
   * application is open.
   */
  async function savePicture(...picture: Parameters<typeof save>): Promise<string> {
    try {
      return await pollUntilReady(options, undefined, () => save(...picture));
    } catch (error) {
      if (!isDiskTrouble((error as Error).cause)) throw error;
      return savePicture(...picture);
    }
  }

  async function generateVideo(payload: object, { onTask, ...watch }: ManagedVideoWatch = {}) {
    const request = videoGenerationRequest.parse(payload);
    const model = requireModel('video', request.videoModel);
    const generation = { kind: 'video', model: model.id, mode: request.videoMode } as const;
    return reportGeneration(generation, options, async () => {
      const tasks = tasksOf(model);
      const { taskId, state } = await tasks.create(model, request, watch);
      onTask?.({ providerTaskId: taskId, providerTaskKind: tasks.kind });
      return finishVideo(model, request, taskId, { created: state, ...watch });
    });
  }

  /** Waits for the clip of an order from an earlier session. */
  const resumeVideo = (
    task: { videoModel: string; prompt: string; providerTaskId: string },
    watch?: OrderWatch,
  ) => finishVideo(requireModel('video', task.videoModel), task, task.providerTaskId, watch);

  async function finishVideo(
    model: ManagedMediaModel,
    order: KnownOrder,
    taskId: string,
    { created, ...watch }: OrderWatch & { created?: Fields } = {},
  ) {
    const tasks = tasksOf(model);
    const metadata = {
      ...describe(model),
      providerTaskId: taskId,
      providerTaskKind: tasks.kind,
    };
    let known = created;
    const resultUrl = await pollUntilReady(options, tasks.timeoutMessage, async () => {
      const state = known ?? (await tasks.readState(taskId, model));
      known = undefined;
      if (!tasks.isFinished(state)) return undefined;
      // A clip is written while it downloads, so a full disk shows here already.
      const data = await tasks.fetchVideoContent(taskId, state).catch((error) => {
        if (error.code === 'NOT_WRITTEN') watch.onStatus?.(describeDiskWait(error));
        throw error;
      });
      // If that fails, the clip is fetched again, since its file may be gone.
      return save(order, { type: 'videos', data, metadata }, watch);
    });

    return {
      resultUrl,
      providerGeneration: {
        ...metadata,
        ...(tasks.kind === 'interactions'
          ? {
              interactionId: taskId,
              statefulEditable: true,
              generatedAt: new Date().toISOString(),
            }
          : { statefulEditable: false }),
      },
    };
  }

  return { generateImage, resumeImage, generateVideo, resumeVideo };
}

export const pictureOfOrder = (orderId: string, index: number) => `${orderId}:${index}`;

/** The order for a result. After a restart, only the words are known. */
type KnownOrder = OrderMedia & { prompt: string };

function requireModel(kind: 'image' | 'video', id = '') {
  const model = getMorlavexManagedMediaModel(id);
  if (model?.kind === kind) return model;
  throw new Error(`Unsupported Morlavex ${kind} model: ${id}`);
}

const describe = ({ id, gatewayId }: ManagedMediaModel) => ({
  providerId: MORLAVEX_PROVIDER_ID,
  modelId: id,
  apiModelId: gatewayId,
});
