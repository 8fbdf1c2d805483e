/*
 * Describes OpenAI as a generation provider: how its key is found and checked, which models it
 * serves, and how a picture request becomes an OpenAI order.
 */
import { isAutoAspectRatio } from '../library/imageHelpers.ts';
import { askWithKey } from '../providers/ask-with-key.ts';
import { inferOpenAICustomSizeFromImageInputs } from '../providers/aspect-ratio.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import type { ImageAdapterRequest } from '../providers/provider-adapter.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { generateOpenAIImage, openaiAddress } from './index.ts';

export const openai: GenerationProvider = {
  id: 'openai',
  label: 'OpenAI',
  keys: ['OPENAI_API_KEY'],
  credential: ({ OPENAI_API_KEY }) =>
    requireCredential(OPENAI_API_KEY, 'OpenAI API key not configured. Add OPENAI_API_KEY to .env'),
  async checkKeys({ OPENAI_API_KEY }) {
    const key = requireCredential(OPENAI_API_KEY, 'Missing OpenAI API key');
    // Lists the models, which exercises the key without ordering a picture.
    await askWithKey(openaiAddress('/models'), { headers: { Authorization: `Bearer ${key}` } });
  },
  images: {
    serves: (modelId) => modelId.startsWith('gpt-image-'),
    async generate(request) {
      const result = await generateOpenAIImage({
        ...request,
        aspectRatio: await sizeFor(request),
      });
      const toMedia = (bytes: Buffer) => ({ bytes, extension: 'png' });
      return { media: Array.isArray(result) ? result.map(toMedia) : toMedia(result) };
    },
  },
};

/** The size for "Auto": that of the input picture, for models that accept any size. */
async function sizeFor({ modelId, imageBase64Array, aspectRatio }: ImageAdapterRequest) {
  const followsInput = modelId.startsWith('gpt-image-2') && isAutoAspectRatio(aspectRatio);
  // A size found here reaches the order in place of the ratio. If none can be inferred, the null
  // falls through and the original "Auto" value is passed on.
  const size = followsInput ? await inferOpenAICustomSizeFromImageInputs(imageBase64Array) : null;
  return size ?? aspectRatio;
}
