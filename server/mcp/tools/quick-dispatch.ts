import { Failure, messageOf } from '../../../shared/failure.ts';
import { fieldsOf, stringOf } from '../../../shared/fields.ts';
import type { GenerationFailure } from '../../../shared/generation-answers.ts';
import type { AppLocals } from '../../app-locals.ts';
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationService } from '../../services/generation/index.ts';
import type { HandlerRequest, HandlerResponse } from '../../services/generation/parts.ts';
import {
  type CredentialMode,
  type ResolvedModel,
  resolveValidatedModel,
} from './generation-models.ts';
import {
  checkParameters,
  getOnlyDuration,
  type QuickParameters,
  takeShapeOfPicture,
} from './quick-parameters.ts';

/**
 * 'running' also covers answers that show no clear end, while 'not_found' means that there is no
 * job to wait for.
 */
export type QuickOutcome =
  | { status: 'succeeded'; resultUrls: string[]; missingResults?: string }
  | { status: 'failed'; error?: string; failure?: GenerationFailure }
  | { status: 'running' }
  | { status: 'not_found' };

interface FollowedJob {
  jobId: string;
  nodeId: string;
  workflowId: string;
  type: 'image' | 'video';
  modelId: string;
  /**
   * A job without a saved mode is followed as 'api-key'.
   */
  credentialMode?: CredentialMode;
}

interface DispatchParts {
  generations: Pick<
    GenerationService,
    'generateImageHandler' | 'generateVideoHandler' | 'generationStatusHandler'
  >;
  jobs: Pick<GenerationJobs, 'getGenerationJob'>;
  appLocals: AppLocals;
}

type Handler = (request: HandlerRequest, response: HandlerResponse) => Promise<unknown>;

/** Sends generations to the generation service, with only the chosen key or sign-in. */
export function createQuickDispatch({ generations, jobs, appLocals }: DispatchParts) {
  // Copies just four folders out of appLocals, so nothing else held there reaches the handler. For
  // 'oauth' with no keys the result is those folders and XAI_OAUTH_ONLY set to true.
  function settingsFor(keys: ResolvedModel['keys'], credentialMode: CredentialMode) {
    const { LIBRARY_DIR, IMAGES_DIR, VIDEOS_DIR, AUDIOS_DIR } = appLocals;
    const flag = credentialMode === 'oauth' ? 'XAI_OAUTH_ONLY' : 'BYOK_API_KEY_ONLY';
    return { LIBRARY_DIR, IMAGES_DIR, VIDEOS_DIR, AUDIOS_DIR, [flag]: true, ...keys };
  }

  async function ask(
    handler: Handler,
    request: Omit<HandlerRequest, 'settings'>,
    { keys, credentialMode }: Pick<ResolvedModel, 'keys' | 'credentialMode'>,
  ) {
    const redact = createRedaction(Object.values(keys));
    // Stays 200 when the handler calls json without setting a status.
    let statusCode = 200;
    let value: unknown;
    const response: HandlerResponse = {
      // Returns the response so that a handler can chain `status(404).json(answer)`.
      status(code) {
        statusCode = code;
        return response;
      },
      json(answer) {
        value = answer;
      },
    };
    try {
      await handler({ ...request, settings: settingsFor(keys, credentialMode) }, response);
    } catch (error) {
      // The new error names no cause, so the text from before the redaction isn't carried along.
      throw new Failure(redact(messageOf(error)));
    }
    // A handler that ends without calling json has told nothing about the job, which must not be
    // read as 'running'.
    if (value === undefined) throw new Failure('Generation returned no result.');
    return { statusCode, answer: fieldsOf(value), redact };
  }

  return {
    /** Starts the generation. Call it only once for each job, even when it fails. */
    async dispatch(parameters: QuickParameters): Promise<QuickOutcome> {
      const { type, modelId, credentialMode: wanted } = parameters;
      // The parameters carry no keys, so they are looked up again here. This throws if the sign-in
      // or the validated key has gone since the request was accepted.
      const resolved = resolveValidatedModel({ modelId, type, credentialMode: wanted });
      checkParameters(parameters, resolved.model);
      const body = buildRequest(await takeShapeOfPicture(parameters));
      const handler =
        type === 'image' ? generations.generateImageHandler : generations.generateVideoHandler;
      const { statusCode, answer, redact } = await ask(handler, { body }, resolved);
      // An error can also arrive with a status below 400, so the answer itself is checked too.
      if (statusCode < 400 && !answer.error && answer.status !== 'error') return outcomeOf(answer);
      const { code, providerError } = answer;
      const failure = { code: stringOf(code), providerError, statusCode };
      return { status: 'failed', error: redact(answer.error || answer.errorMessage), failure };
    },

    /** Reads a job's status. This never starts a generation. */
    async follow(job: FollowedJob): Promise<QuickOutcome> {
      const { jobId, nodeId, workflowId, type, modelId, credentialMode = 'api-key' } = job;
      const row = jobs.getGenerationJob(jobId);
      // A row with another canvas or node is ignored, and the status handler is asked instead.
      const isOurs = row?.workflowId === workflowId && row.nodeId === nodeId;
      if (isOurs && (row.status === 'failed' || row.status === 'cancelled')) {
        const error = row.errorMessage || 'Generation failed. Check Morlavex for provider details.';
        return { status: 'failed', error, failure: row.metadata.failure };
      }
      // A finished job is read without keys, so its results stay within reach after the key was
      // removed or replaced. In other cases resolveValidatedModel throws when the credential is
      // unavailable.
      const isDone = isOurs && row.status === 'succeeded';
      const resolved = isDone
        ? { keys: {}, credentialMode }
        : resolveValidatedModel({ modelId, type, credentialMode });
      const request = { params: { nodeId }, query: { workflowId, jobId } };
      const { generationStatusHandler } = generations;
      const { statusCode, answer, redact } = await ask(generationStatusHandler, request, resolved);
      const error = redact(answer.error || answer.errorMessage);
      if (answer.status === 'error') return { status: 'failed', error };
      // When the status can't be read, the job itself hasn't failed.
      if (statusCode >= 400 || answer.error) throw new Failure(error);
      return outcomeOf(answer);
    },
  };
}

/** The order as the generation service takes it. */
export function buildRequest(parameters: QuickParameters): Record<string, unknown> {
  // credentialMode is taken out of the body, since settingsFor turns it into a flag in the
  // settings.
  const { type, modelId, settings, credentialMode: _, ...request } = parameters;
  const { referenceImages = [], referenceVideos = [], referenceAudios = [] } = request;
  const references = [...referenceImages, ...referenceVideos, ...referenceAudios];
  // A single reference of any kind is enough for 'reference'. Input images and a last frame don't
  // count.
  const videoMode = references.length > 0 ? 'reference' : 'standard';
  const model = type === 'image' ? { imageModel: modelId } : { videoModel: modelId, videoMode };
  const duration = settings?.duration ?? getOnlyDuration(parameters);
  // Later spreads win: a setting replaces a request field of the same name, and the model fields
  // can't be replaced by either.
  return { ...request, ...settings, ...(duration && { duration }), ...model };
}

function outcomeOf(answer: Record<string, unknown>): QuickOutcome {
  const { resultUrls, resultUrl, status, missingResults } = answer;
  // Brings both forms into one list. If resultUrl repeats an entry of resultUrls, the Set below
  // removes the duplicate.
  const urls = [resultUrls ?? [], resultUrl].flat();
  // Only files directly in the two library folders count. /library/videos/a.mp4 passes, but a
  // remote address, a subfolder or a query string doesn't, so an answer with nothing else is
  // judged by its status.
  const local = urls.filter(
    (url): url is string =>
      typeof url === 'string' && /^\/library\/(?:images|videos)\/[^/?#]+$/.test(url),
  );
  if (local.length > 0) {
    return {
      status: 'succeeded',
      resultUrls: [...new Set(local)],
      ...(missingResults !== undefined && { missingResults: String(missingResults) }),
    };
  }
  // An unfamiliar status counts as running, so that a job which may have cost money isn't given
  // up.
  return { status: status === 'none' || status === 'not_found' ? 'not_found' : 'running' };
}

const LONGEST_ERROR = 2000;

/**
 * Empty keys must be dropped first, because replaceAll('') would put '[redacted]' between all the
 * characters. Cutting to length comes last: done earlier, it could leave the first part of a key
 * at the end, which no longer matches.
 */
const createRedaction = (keys: readonly string[]) => (text: unknown) =>
  keys
    .filter(Boolean)
    .reduce((told, key) => told.replaceAll(key, '[redacted]'), String(text || 'Generation failed.'))
    .replace(/Bearer\s+\S+/gi, 'Bearer [redacted]')
    .slice(0, LONGEST_ERROR);
