/*
 * Describes OpenRouter to the rest of the server: which key it needs, which models it serves, how
 * to generate with them and how to resume a video. The handlers delegate to the neighbouring
 * modules and reshape the results into the common form. Model support is decided by the same
 * tables that later supply the API names.
 */
import { askWithKey } from '../providers/ask-with-key.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { openRouterAddress } from './api.ts';
import { readOpenRouterBalance } from './balance.ts';
import { generateOpenRouterImage } from './images.ts';
import { getOpenRouterImageModel, getOpenRouterVideoModel } from './models.ts';
import { generateOpenRouterVideo, getOpenRouterVideoTaskRecord } from './videos.ts';

export const openrouter: GenerationProvider = {
  id: 'openrouter',
  label: 'OpenRouter',
  keys: ['OPENROUTER_API_KEY'],
  credential: ({ OPENROUTER_API_KEY }) =>
    requireCredential(
      OPENROUTER_API_KEY,
      'OpenRouter API key not configured. Add OPENROUTER_API_KEY to .env',
    ),
  // Asks OpenRouter about the key itself, so that checking a key orders no picture or video.
  async checkKeys({ OPENROUTER_API_KEY }) {
    const key = requireCredential(OPENROUTER_API_KEY, 'Missing OpenRouter API key');
    await askWithKey(openRouterAddress('/key'), { headers: { Authorization: `Bearer ${key}` } });
  },
  readBalance: ({ OPENROUTER_API_KEY }) => readOpenRouterBalance(OPENROUTER_API_KEY),
  images: {
    serves: (modelId) => getOpenRouterImageModel(modelId) !== undefined,
    async generate(request) {
      const { media, cost, apiModelId } = await generateOpenRouterImage(request);
      return {
        media,
        providerGeneration: createProviderGenerationMetadata({
          providerId: 'openrouter',
          modelId: request.modelId,
          apiModelId,
          statefulEditable: false,
        }),
        providerCost: cost,
        providerDetails: { apiModelId, cost },
      };
    },
  },
  videos: [
    {
      serves: (modelId) => getOpenRouterVideoModel(modelId) !== undefined,
      async generate(request) {
        // What stays in `task` is the id and kind of the provider's task, which pass through
        // unchanged. A null cost becomes undefined in providerCost but is kept as null in
        // providerDetails.
        const { url, headers, cost, apiModelId, ...task } = await generateOpenRouterVideo(request);
        return {
          ...task,
          media: { url, ...(headers && { headers }) },
          providerCost: cost ?? undefined,
          providerDetails: { apiModelId, cost },
        };
      },
    },
  ],
  tasks: [
    {
      id: 'openrouter',
      providerLabel: 'OpenRouter',
      waitingLabel: 'Waiting on OpenRouter',
      resumes: ['video'],
      // The kind must equal KIND in videos.ts, which is attached to a task when it is ordered. If
      // only one of them changes, tasks ordered with the other are no longer recognised here.
      reads: ({ providerId, kind }) => providerId === 'openrouter' && kind === 'openrouter-videos',
      // A missing task id becomes an empty one, which the reader rejects with a clear error before
      // it sends a request.
      recover: ({ providerTaskId = '' }, apiKey) =>
        getOpenRouterVideoTaskRecord({ taskId: providerTaskId, apiKey }),
    },
  ],
};
