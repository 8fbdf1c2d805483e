/*
 * Plugs Pika into the common provider interface. An order for a listed model goes to the image or
 * video generator, and its result passes through `describe`, which attaches the generation
 * metadata. Tasks whose requests ended early are matched by `reads` and looked up again by
 * `recover`. Nothing is kept between calls; the key comes in with each one.
 */
import { Failure } from '../../../shared/failure.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { sendToPika } from './api.ts';
import { generatePikaImage, generatePikaVideo } from './generate.ts';
import { getPikaJobRecord } from './jobs.ts';
import { isPikaImageModel, isPikaVideoModel } from './operations.ts';

export const pika: GenerationProvider = {
  id: 'pika',
  label: 'Pika',
  keys: ['PIKA_API_KEY'],
  credential: ({ PIKA_API_KEY }) =>
    requireCredential(
      PIKA_API_KEY,
      'Pika API key not configured. Add PIKA_API_KEY in provider settings.',
    ),
  async checkKeys({ PIKA_API_KEY }) {
    const key = requireCredential(PIKA_API_KEY, 'Missing Pika API key');
    const job = '/jobs/morlavex-key-check';
    const { ok, json, statusCode } = await sendToPika(job, { apiKey: key });
    // Only with a valid key does Pika answer that the job doesn't exist.
    if (json && (ok || statusCode === 404)) return;
    // Other failures, such as a 500 or a 404 without JSON, are reported by their status, so that
    // an outage isn't blamed on the key.
    const isRefused = statusCode === 401 || statusCode === 403;
    const reason = `Pika API validation failed: HTTP ${statusCode}`;
    throw new Failure(isRefused ? 'Invalid Pika API key' : reason, {
      statusCode,
      providerError: json,
    });
  },
  images: {
    serves: isPikaImageModel,
    generate: async (order) => describe(order.modelId, await generatePikaImage(order)),
  },
  videos: [
    {
      serves: isPikaVideoModel,
      generate: async (order) => describe(order.modelId, await generatePikaVideo(order)),
    },
  ],
  tasks: [
    {
      id: 'pika',
      providerLabel: 'Pika API',
      waitingLabel: 'Waiting on Pika',
      resumes: ['image', 'video'],
      // The label and model prefix also catch jobs stored without a provider id. Both tests are in
      // lower case, so the caller has to lower the values first.
      reads: ({ providerId, label, modelId }) =>
        providerId === 'pika' || label.includes('pika') || modelId.startsWith('pika-'),
      // Any type other than `image` is looked up as a video.
      recover: ({ providerTaskId: taskId = '', type }, apiKey) =>
        getPikaJobRecord({ taskId, apiKey, type: type === 'image' ? 'image' : 'video' }),
    },
  ],
};

/**
 * Takes `apiModelId` out of the result and puts it into the metadata only, while the task's id and
 * kind stay in both places.
 */
const describe = <
  Result extends { providerTaskId: string; providerTaskKind: string; apiModelId: string },
>(
  modelId: string,
  { apiModelId, ...result }: Result,
) => ({
  ...result,
  providerGeneration: createProviderGenerationMetadata({
    providerId: 'pika',
    modelId,
    apiModelId,
    statefulEditable: false,
    providerTaskId: result.providerTaskId,
    providerTaskKind: result.providerTaskKind,
  }),
});
