/*
 * Offers Google Vertex to the rest of the program as one provider for pictures and videos. Each
 * generator entry tells through `serves` which models it takes, runs the matching function and
 * wraps the bytes in a common result. A video's result also carries a task id and kind, which are
 * what the entries under `tasks` use to recognise the task and read it again. The service
 * account's JSON serves as the key throughout, and it can be checked without a paid order.
 */
import { Failure } from '../../../shared/failure.ts';
import { asObject, fieldsOf, lookUp } from '../../../shared/fields.ts';
import { extractProviderErrorMessage } from '../providers/failures.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { createClient } from './client.ts';
import { FLASH_LITE, generateVertexImage, VERTEX_IMAGE_MODELS } from './images.ts';
import {
  generateVertexOmniVideo,
  getVertexOmniInteractionRecord,
  VERTEX_INTERACTION,
  VERTEX_OMNI,
} from './omni.ts';
import {
  generateVertexVeoVideo,
  getVertexVeoOperationRecord,
  VERTEX_OPERATION,
  VERTEX_VEO_MODELS,
} from './veo.ts';

const id = 'google-vertex';
const waiting = { providerLabel: 'Google Vertex', waitingLabel: 'Waiting on Google Vertex' };

/**
 * Builds the metadata that goes with a result. `modelId` is the name used in this program and
 * `apiModelId` the one sent to Google. The task fields are spread before `statefulEditable`, so
 * they can't change it.
 */
const describe = (modelId: string, apiModelId: string, task = {}) =>
  createProviderGenerationMetadata({
    providerId: id,
    modelId,
    apiModelId,
    ...task,
    statefulEditable: false,
  });

/** Google Vertex as a provider. Its key is the JSON text of a service account. */
export const vertex: GenerationProvider = {
  id,
  label: 'Google Vertex',
  keys: ['GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON'],
  credential: ({ GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON }) =>
    requireCredential(
      GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON,
      'Google Vertex credentials are not configured.',
    ),
  checkKeys: ({ GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON = '' }) =>
    validateVertexCredentials(GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON),
  images: {
    serves: (modelId) => lookUp(VERTEX_IMAGE_MODELS, modelId) !== undefined,
    async generate(request) {
      const { media, apiModelId } = await generateVertexImage(request);
      return { media, providerGeneration: describe(request.modelId, apiModelId) };
    },
  },
  videos: [
    {
      serves: (modelId) => modelId === VERTEX_OMNI,
      async generate(request) {
        const { videoBuffer, interactionId, apiModelId } = await generateVertexOmniVideo(request);
        // The same id and kind go into the result and into its metadata, so the two can't
        // disagree.
        const task = { providerTaskId: interactionId, providerTaskKind: VERTEX_INTERACTION };
        // The id is passed a second time as `interactionId`, which the Veo entry below has no
        // counterpart for.
        const providerGeneration = describe(VERTEX_OMNI, apiModelId, { ...task, interactionId });
        return { media: { bytes: videoBuffer, extension: 'mp4' }, ...task, providerGeneration };
      },
    },
    {
      serves: (modelId) => lookUp(VERTEX_VEO_MODELS, modelId) !== undefined,
      async generate(request) {
        const { videoBuffer, operationName, apiModelId } = await generateVertexVeoVideo(request);
        const task = { providerTaskId: operationName, providerTaskKind: VERTEX_OPERATION };
        const providerGeneration = describe(request.modelId, apiModelId, task);
        return { media: { bytes: videoBuffer, extension: 'mp4' }, ...task, providerGeneration };
      },
    },
  ],
  tasks: [
    {
      id: 'google-vertex-omni',
      ...waiting,
      resumes: ['video'],
      // Either the model or the kind is enough to claim a task, so one whose record lacks a
      // matching kind can still be read. The provider must match in both cases.
      reads: ({ providerId, modelId, kind }) =>
        providerId === id && (modelId === VERTEX_OMNI || kind === VERTEX_INTERACTION),
      recover: ({ providerTaskId = '' }, apiKey) =>
        getVertexOmniInteractionRecord({ interactionId: providerTaskId, apiKey }),
    },
    {
      id: 'google-vertex-veo',
      ...waiting,
      resumes: ['video'],
      // The test uses the prefix and not the table of models, so a task stays readable even after
      // its model has left the table.
      reads: ({ providerId, modelId, kind }) =>
        providerId === id && (modelId.startsWith('vertex-veo-') || kind === VERTEX_OPERATION),
      recover: ({ providerTaskId = '' }, apiKey) =>
        getVertexVeoOperationRecord({ operationName: providerTaskId, apiKey }),
    },
  ],
};

/** Checks that the account may use Vertex AI, by reading a model, which costs nothing. */
export async function validateVertexCredentials(serviceAccountJson: string) {
  // Reading the model signs in first, so this tests both the key and its access. A malformed
  // account already throws in `createClient`, before the `catch` is attached, and keeps its own
  // message.
  await createClient(serviceAccountJson, 'global')
    .readModel(FLASH_LITE)
    .catch((error: Failure) => {
      const { httpStatus, providerError } = error;
      // An error without an HTTP status, such as one about a damaged private key, already has its
      // final message.
      if (!httpStatus) throw error;
      // The account is in, whatever has become of this model.
      if (httpStatus === 404) return;
      // Google's own message is preferred. Without one, the status has to do, as in "HTTP 403".
      const reason = extractProviderErrorMessage(providerError) ?? `HTTP ${httpStatus}`;
      throw new Failure(reason, {
        statusCode: Number(httpStatus),
        // Without it, a proxy's page has answered.
        providerError: asObject(fieldsOf(providerError).error),
      });
    });
}
