/*
 * Turns a picture or a video into a description by asking a model. Both kinds take the same path
 * through `perceiveMedia`, which gets a credential, loads the media as a data URL, asks the model
 * and returns its text with the name of the model that answered. `SENSES` holds what differs
 * between them.
 */
import { MORLAVEX_LUNA_CHAT_MODEL } from '../../../shared/morlavex-managed-models.ts';
import { resolveMediaToBase64 } from '../../services/library/imageHelpers.ts';
import { resolveLibraryFilePath } from '../../services/library/library-paths.ts';
import {
  type ManagedModelOptions,
  openManagedModel,
  reportedAnswer,
  resolveManagedAgentCredential,
  VIDEO_PERCEPTION_MODEL,
} from '../model/index.ts';
import { resizePictureForModel } from './picture-for-model.ts';
import { resizeVideoFileForAnalysis, resizeVideoForAnalysis } from './video-for-analysis.ts';

export { VIDEO_PERCEPTION_MODEL };
export const IMAGE_PERCEPTION_MODEL = MORLAVEX_LUNA_CHAT_MODEL.gatewayId;

interface Perception {
  analysis: string;
  /** The model that answered. */
  model: string;
}

/**
 * A `load` that finds nothing returns an empty value instead of throwing; `perceiveMedia` turns
 * that into one error for both kinds.
 */
const SENSES = {
  image: {
    failure: 'Image analysis failed',
    modelName: IMAGE_PERCEPTION_MODEL,
    prompt:
      'Describe this image in detail: subject, composition, lighting, colours, mood and style. Write it as one description that could serve as the prompt to generate it.',
    // Takes no signal, so a stop during loading is noticed only by the check that follows in
    // `perceiveMedia`.
    async load(url: string) {
      const picture = await resolveMediaToBase64(url, 'image');
      return picture && resizePictureForModel(picture);
    },
  },
  video: {
    failure: 'Video analysis failed',
    modelName: VIDEO_PERCEPTION_MODEL,
    prompt:
      'Analyse this video clearly and concisely, so that the analysis helps with creative direction: subjects, actions, setting, camera work, visible text, speech or notable audio, style, and key moments with timestamps. Invent nothing that cannot be seen or heard.',
    async load(url: string, signal?: AbortSignal) {
      // A data URL carries the film itself; any other address has to lead to a file in the
      // library.
      if (url.startsWith('data:')) return resizeVideoForAnalysis(url, signal);
      const file = resolveLibraryFilePath(url);
      return file ? resizeVideoFileForAnalysis(file, signal) : undefined;
    },
  },
};

/** Describes a picture, given as a data URL or by its library address. */
export const readImage = (imageUrl: string, prompt?: string, options?: ManagedModelOptions) =>
  perceiveMedia('image', imageUrl, prompt, options);

export const analyzeVideo = (videoUrl: string, prompt?: string, options?: ManagedModelOptions) =>
  perceiveMedia('video', videoUrl, prompt, options);

export const analyzeImageWithAgentModel = readImage;

async function perceiveMedia(
  kind: keyof typeof SENSES,
  url: string,
  wish: string | undefined,
  given: ManagedModelOptions = {},
): Promise<Perception> {
  const { modelName, prompt, failure, load } = SENSES[kind];
  // The model's name comes last, so a caller can't replace the one meant for this kind of media.
  const options = { ...given, modelName };
  const { signal, idToken, chatId, generationId } = options;
  const credential = await resolveManagedAgentCredential(options);
  signal?.throwIfAborted();
  const data = await load(url, signal);
  // Checked before the data, so that a stopped run ends as stopped and not with a message about
  // loading.
  signal?.throwIfAborted();
  if (!data) throw new Error(`Could not load ${kind} for analysis.`);

  // With `||`, an empty wish also falls back to the default prompt.
  const text = { type: 'text', text: wish || prompt } as const;
  // From `data:image/png;base64,...` this takes `image/png`. Without a match the type is empty.
  const [, mediaType = ''] = /^data:([^;]+)/.exec(data) ?? [];
  // A refused key may be repaired only with an `idToken`, that is, for somebody who is signed in.
  const model = openManagedModel(credential, options, { mayRepair: Boolean(idToken), failure });
  // The credential names the model that really answers, which can differ from the one asked for,
  // such as its `-pro` form.
  const { userId, modelName: answering } = credential;
  const call = { userId, chatId, runId: generationId, model: answering };
  // The report gets only the kind of the media, not the data. An empty answer is thrown inside the
  // callback, so `reportedAnswer` sees it as a failed call.
  const analysis = await reportedAnswer(
    { ...call, messages: [{ role: 'user', content: [text, { type: kind }] }] },
    async () => {
      const answer = await model.answer({
        messages: [{ role: 'user', content: [text, { type: 'file', data, mediaType }] }],
        temperature: 0.1,
        maxTokens: 2048,
        signal,
      });
      if (answer) return answer;
      throw new Error(`The ${kind} analysis model returned an empty response.`);
    },
  );
  return { analysis, model: answering };
}
