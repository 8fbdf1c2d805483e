/*
 * Offers OpenAI's image models in the shape that the generation code expects of a provider. It
 * finds the key, tests it, and turns a request for pictures into a call of the image service, with
 * an automatic aspect ratio replaced by a measured size where the model allows that.
 */
import { Failure } from '../../../shared/failure.ts';
import { isAutoAspectRatio } from '../../utils/imageHelpers.ts';
import { inferOpenAICustomSizeFromImageInputs } from '../aspect-ratio.ts';
import { generateOpenAIImage, openaiAddress } from '../openai/index.ts';
import { requireCredential } from '../require-credential.ts';
import { askWithKey } from './ask-with-key.ts';
import type { GenerationProvider, ImageRequest } from './provider.ts';

export const openai: GenerationProvider = {
  id: 'openai',
  label: 'OpenAI',
  keys: ['OPENAI_API_KEY'],
  credential: ({ OPENAI_API_KEY }) =>
    requireCredential(OPENAI_API_KEY, 'OpenAI API key not configured. Add OPENAI_API_KEY to .env'),
  // Requests the list of models with the key, so the test generates no picture. A blank key fails
  // before a request is sent.
  async checkKeys({ OPENAI_API_KEY }) {
    const key = OPENAI_API_KEY?.trim();
    if (!key) throw new Failure('Missing OpenAI API key');
    await askWithKey(openaiAddress('/models'), { headers: { Authorization: `Bearer ${key}` } });
  },
  images: {
    serves: (modelId) => modelId.startsWith('gpt-image-'),
    async generate(request) {
      // The spread comes first, so that the size worked out below replaces the request's own
      // aspect ratio.
      const result = await generateOpenAIImage({
        ...request,
        imageBase64Array: request.images,
        aspectRatio: await sizeFor(request),
      });
      const toMedia = (bytes: Buffer) => ({ bytes, extension: 'png' });
      return { media: Array.isArray(result) ? result.map(toMedia) : toMedia(result) };
    },
  },
};

/** The newest models take any size, so "Auto" can follow the input picture. */
async function sizeFor({ modelId, images, aspectRatio }: ImageRequest) {
  const followsInput = modelId.startsWith('gpt-image-2') && isAutoAspectRatio(aspectRatio);
  const size = followsInput ? await inferOpenAICustomSizeFromImageInputs(images) : null;
  // Null means that the ratio was chosen by the user, the model is an older one, or no size could
  // be inferred; the requested ratio then stays.
  return size ?? aspectRatio;
}
