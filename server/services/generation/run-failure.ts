/*
 * Turns an error thrown during a run into the answer to its request. The error is logged first,
 * then recovery may take over the job; if it does, the answer is a 202 with status pending and
 * nothing is marked as failed here. Otherwise a tracked run is ended in the tracker and the answer
 * carries the error. Log lines, message and error payload pass through one key remover made from
 * the run's settings and key.
 */
import type { Failure } from '../../../shared/failure.ts';
import { findRefusal } from '../../../shared/services/refusals.ts';
import {
  createKeyRemover,
  describeForLog,
  getUserFacingGenerationError,
} from '../providers/failures.ts';
import type { NodeRun } from './node-run.ts';
import type { GenerationParts, HandlerAnswer } from './parts.ts';

/** Logs the error of a run, ends its job unless recovery continues it, and returns the answer. */
export function answerFailure(
  { jobs, tracker, recovery }: GenerationParts,
  run: NodeRun,
  error: unknown,
): HandlerAnswer {
  const { identity, nodeId, typeName } = run;
  const keys = createKeyRemover(run.settings, run.apiKey);
  // A thrown value can be a string or undefined. The empty object lets the fields below be read
  // without further checks.
  const given = (error && typeof error === 'object' ? error : {}) as Partial<Failure>;
  logFailure(typeName, keys, error, given);
  const message = keys.fromText(
    getUserFacingGenerationError(error, `${typeName} generation failed`),
  );
  const job = identity.generationJobId && jobs.getGenerationJob(identity.generationJobId);
  // This must come before the tracker is told of a failure, since a job that recovery continues
  // has not ended. A run without a job id skips recovery.
  const entry = job && recovery.keepProviderTaskRecovering(error, job);
  if (entry) return { statusCode: 202, payload: { ...entry, status: 'pending' } };

  const { providerError, debugAssets, requestSummary } = given;
  const code = codeOf(given);
  const statusCode = errorStatusOf(given);
  if (run.isTracked) {
    const failure = keys.fromValue({ code, statusCode, providerError });
    tracker.failGeneration(nodeId, {
      ...identity,
      ...run.task,
      metadata: { ...identity.metadata, failure },
      label: 'Task failed',
      detail: message,
      errorMessage: message,
      code,
      statusCode: given.statusCode,
    });
  }
  return {
    statusCode,
    payload: keys.fromValue({
      error: message,
      code,
      providerError,
      debugAssets,
      requestSummary,
    }),
  };
}

function logFailure(
  typeName: string,
  keys: ReturnType<typeof createKeyRemover>,
  error: unknown,
  { providerError, debugAssets }: Partial<Failure>,
) {
  console.error(`Server ${typeName} Gen Error:`, keys.fromText(describeForLog(error)));
  const details = {
    'Provider error payload': providerError,
    'Normalized debug assets': debugAssets,
  };
  for (const [name, value] of Object.entries(details)) {
    if (!value) continue;
    console.error(`[${typeName} Gen] ${name}:`, JSON.stringify(keys.fromValue(value), null, 2));
  }
}

/** The code of the error, or else that of the reason which the service's whole answer shows. */
function codeOf(error: Partial<Failure>) {
  // A code that isn't a string is ignored, and a refusal is looked for only if the provider's
  // error is there.
  if (typeof error.code === 'string') return error.code;
  return error.providerError ? findRefusal(error)?.code : undefined;
}

/**
 * Keeps whole numbers from 400 to 599, so 429 stays 429, while 200, 600 or no status at all
 * becomes 500.
 */
function errorStatusOf({ statusCode, httpStatus }: Partial<Failure>) {
  const status = statusCode ?? (httpStatus as number | undefined);
  return Number.isInteger(status) && status! >= 400 && status! < 600 ? status! : 500;
}
