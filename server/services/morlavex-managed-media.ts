/*
 * Runs a managed generation from the payload to the saved library URL. Each kind has a paid first
 * half that sends the order and a finishing half that fetches and saves the result. The resume
 * functions enter at the finishing half, using links or a task id that the callbacks handed out
 * earlier. Clips go through one of two task handlers, chosen by model, which share the same
 * methods so that a single polling loop serves both.
 */
import type { Fields } from '../../shared/fields.ts';
import {
  getMorlavexManagedMediaModel,
  isMorlavexOmniModel,
  type ManagedMediaModel,
  MORLAVEX_PROVIDER_ID,
} from '../../shared/morlavex-managed-models.ts';
import { createInputReader } from './managed-media/data-urls.ts';
import { createGateway } from './managed-media/gateway.ts';
import { imageObjectToDataUrl, linksOf, requestImages } from './managed-media/images.ts';
import { createOmniTasks } from './managed-media/omni.ts';
import type { ManagedMediaOptions } from './managed-media/options.ts';
import { createPatience, pause } from './managed-media/polling.ts';
import { reported } from './managed-media/reported.ts';
import { type ManagedMediaRequest, readManagedMediaRequest } from './managed-media/request.ts';
import { createVeoTasks } from './managed-media/veo.ts';

export type { ManagedMediaOptions } from './managed-media/options.ts';
export { nextManagedVideoPollDelay } from './managed-media/polling.ts';
export { pinLiteLLMVideoTaskId } from './managed-media/task-id.ts';

/**
 * What a caller must keep, along with the model and the prompt, to follow a paid clip later:
 * resumeVideo takes the id, and the kind tells which handler made it.
 */
export interface ManagedVideoTask {
  providerTaskId: string;
  providerTaskKind: 'videos' | 'interactions';
}

/**
 * Makes pictures and clips with the managed models and saves them in the library. A request that
 * costs money is sent once, unless the gateway has refused it. The module also runs in a page.
 */
export function createMorlavexManagedMediaClient(options: ManagedMediaOptions) {
  const { sleep = pause } = options;
  const gateway = createGateway(options);
  const readInput = createInputReader(options.readLibraryAsset);
  const veoTasks = createVeoTasks(gateway, options, readInput);
  const omniTasks = createOmniTasks(gateway, options, readInput, sleep);
  // Chosen from the model alone, so that a resumed task reaches the handler that created it
  // without storing anything more.
  const tasksOf = ({ id }: ManagedMediaModel) => (isMorlavexOmniModel(id) ? omniTasks : veoTasks);

  /** `onLinks` hears where paid pictures lie that did not come with the answer. */
  async function generateImage(payload: object, onLinks?: (links: string[]) => void) {
    const request = readManagedMediaRequest(payload);
    // Runs outside reported, as does reading the payload, so an unsupported model throws before
    // the generation is reported on.
    const model = requireModel('image', request.imageModel);
    return reported({ kind: 'image', model: model.id }, options, () =>
      makeImages(model, request, onLinks),
    );
  }

  async function makeImages(
    model: ManagedMediaModel,
    request: ManagedMediaRequest,
    onLinks?: (links: string[]) => void,
  ) {
    // All inputs are read before the order goes out: one that can't be read stops the request
    // while it has cost nothing.
    const inputs = await Promise.all(request.imageBase64.map(readInput));
    const items = await requestImages(gateway, model, request, inputs);
    const links = linksOf(items);
    // Called before the first download, so that the caller can store the links and hand them to
    // resumeImage if fetching fails.
    if (links.length > 0) onLinks?.(links);
    return finishImages(model, request.prompt, items);
  }

  /** Fetches the pictures of a request that an earlier run of the application has sent. */
  const resumeImage = (image: { imageModel: string; prompt: string; links: string[] }) =>
    finishImages(
      requireModel('image', image.imageModel),
      image.prompt,
      image.links.map((url) => ({ url })),
    );

  async function finishImages(model: ManagedMediaModel, prompt: string, items: Fields[]) {
    // One patience is shared by all pictures of the request; they are fetched one after another
    // and keep their order.
    const patience = createPatience(options, 'Failed to download generated image.');
    const pictures: string[] = [];
    for (const item of items) {
      pictures.push(await patience.insist(() => imageObjectToDataUrl(item)));
    }
    const metadata = describe(model);
    const resultUrls: string[] = [];
    // Saving starts once every picture has been fetched, so a failed download leaves no partial
    // set in the library.
    for (const data of pictures) {
      const { url } = await options.saveAsset({ type: 'images', data, prompt, metadata });
      resultUrls.push(url);
    }
    return {
      resultUrl: resultUrls[0] as string,
      resultUrls,
      providerGeneration: { ...metadata, statefulEditable: false },
    };
  }

  /** `onTask` hears of the paid task before the first wait. */
  async function generateVideo(payload: object, onTask?: (task: ManagedVideoTask) => void) {
    const request = readManagedMediaRequest(payload);
    const model = requireModel('video', request.videoModel);
    const generation = { kind: 'video', model: model.id, mode: request.videoMode } as const;
    return reported(generation, options, async () => {
      const tasks = tasksOf(model);
      const { taskId, state } = await tasks.create(model, request);
      // The task is paid for from here on. Passing its id on before any polling lets the caller
      // resume it if the process stops during the wait.
      onTask?.({ providerTaskId: taskId, providerTaskKind: tasks.kind });
      return finishVideo(model, request.prompt, taskId, state);
    });
  }

  /** Follows a task that an earlier run of the application has started. */
  const resumeVideo = (task: { videoModel: string; prompt: string; providerTaskId: string }) =>
    finishVideo(requireModel('video', task.videoModel), task.prompt, task.providerTaskId);

  async function finishVideo(
    model: ManagedMediaModel,
    prompt: string,
    taskId: string,
    created?: Fields,
  ) {
    const tasks = tasksOf(model);
    // The same patience covers the status reads, the pauses between them and the download of the
    // clip.
    const patience = createPatience(options, tasks.timeoutMessage);
    const readState = () => patience.insist(() => tasks.readState(taskId, model));

    // A new task brings the state from its creation, so its first status read is skipped. A
    // resumed one has none and must ask first.
    let state = created ?? (await readState());
    // The state is tested before waiting: a task that is already finished goes straight to its
    // clip without a pause.
    while (!tasks.isFinished(state)) {
      await patience.wait();
      state = await readState();
    }
    const data = await patience.insist(() => tasks.readClip(taskId, state));

    // Saved with the clip, so the library item keeps the task that made it. The caller's answer
    // repeats these fields and adds whether the clip can be edited further; for interactions the
    // task id also serves as the interaction id.
    const metadata = {
      ...describe(model),
      providerTaskId: taskId,
      providerTaskKind: tasks.kind,
    };
    const { url } = await options.saveAsset({ type: 'videos', data, prompt, metadata });
    return {
      resultUrl: url,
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

/**
 * The kind must match as well: the id of a video model is refused for a picture in the same way as
 * an unknown id.
 */
function requireModel(kind: 'image' | 'video', id: string) {
  const model = getMorlavexManagedMediaModel(id);
  if (model?.kind === kind) return model;
  throw new Error(`Unsupported Morlavex ${kind} model: ${id}`);
}

/**
 * The two ids differ in role: modelId is the application's own, apiModelId the one the gateway
 * knows.
 */
const describe = ({ id, gatewayId }: ManagedMediaModel) => ({
  providerId: MORLAVEX_PROVIDER_ID,
  modelId: id,
  apiModelId: gatewayId,
});
