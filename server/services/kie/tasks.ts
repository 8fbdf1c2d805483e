/*
 * Reads the state of a Kie task and turns two answer formats into one record with the status
 * pending, success or error. The model id decides the endpoint and the reader, and the usage
 * figures are then added to whatever the reader returns. A task that failed is returned as a
 * record, whereas a refused question or a success without usable results is thrown. Both
 * runKieTask, which asks repeatedly, and the provider's recovery depend on this difference.
 */
import { Failure } from '../../../shared/failure.ts';
import {
  asObject,
  type Fields,
  fieldsOf,
  lowerCaseOf,
  numberOf,
  textOf,
  withoutUndefined,
} from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { finishedWithoutResult } from '../../../shared/services/follow-task.ts';
import type { ProviderTaskRecord } from '../providers/provider-adapter.ts';
import { askKie, type KieAnswer, kieAddress, refusalOf } from './api.ts';

/** The kind of a task. Tasks of Google's Veo have their own endpoints and format. */
export type KieTaskKind = 'jobs' | 'veo';

const VEO_MODELS = ['kie-veo3', 'kie-veo3-fast', 'kie-veo3-lite'];

/**
 * Case doesn't matter. Unknown or absent ids count as jobs, so a new Veo model must be added to
 * the list above or its tasks go to the wrong endpoint.
 */
export const kieTaskKindOf = (modelId: unknown): KieTaskKind =>
  VEO_MODELS.includes(lowerCaseOf(modelId)) ? 'veo' : 'jobs';

export interface KieTask extends ProviderTaskRecord {
  providerState: string;
}

interface Question {
  taskId: string;
  modelId?: string;
  apiKey: string;
}

/** The state of a task. */
export async function getKieJobTaskRecord({ taskId, modelId, apiKey }: Question): Promise<KieTask> {
  // Recovery passes an empty id if none was stored, so this stops the request before it is sent.
  if (!taskId) throw new Failure('Kie task recovery requires a taskId');
  if (!apiKey) throw new Failure('Kie task recovery requires KIE_API_KEY');
  const isVeo = kieTaskKindOf(modelId) === 'veo';
  const path = isVeo ? '/api/v1/veo/record-info' : '/api/v1/jobs/recordInfo';
  const address = kieAddress(`${path}?taskId=${encodeURIComponent(taskId)}`);
  const answer = await askKie(address, { apiKey });
  const data = fieldsOf(answer.data);
  const label = modelId ? `Kie ${modelId}` : 'Kie task';
  const record = isVeo ? readVeoTask(answer, data) : readMarketTask(answer, data, label);
  return { ...record, ...extractKieTaskUsage(data), raw: answer.raw };
}

function readMarketTask(answer: KieAnswer, data: Fields, label: string): KieTask {
  const state = textOf(data.state).toLowerCase();
  // The code matters only if there is no state; a state that was sent is believed whatever the
  // code.
  if (!state && answer.code !== 200) {
    throw refusalOfStatus(answer, 'Kie task status error');
  }
  if (state === 'fail' || state === 'failed') {
    // The answer's own message only says that the task was found.
    const errorMessage = textOf(data.failMsg) || 'Unknown error';
    return { status: 'error', providerState: state, errorMessage };
  }
  // Any other state means that the task goes on. It is passed along by name for progress reports,
  // and a missing one becomes "running".
  if (state !== 'success') return { status: 'pending', providerState: state || 'running' };
  const resultUrls = extractKieResultUrls(parseKieResultJson(data.resultJson, label));
  if (resultUrls.length > 0) return { status: 'success', providerState: state, resultUrls };
  throw finishedWithoutResult('Kie task completed but returned no result URLs');
}

/** The codes with which Kie answers for a clip of Veo that was refused or has failed. */
const ENDED_CODES = [400, 501];

function readVeoTask(answer: KieAnswer, { successFlag, errorMessage, response }: Fields): KieTask {
  // A missing flag becomes NaN, which matches none of the numbers below and so leads to the
  // pending branch.
  const flag = Number(successFlag);
  // This has to come before the check for code 200 below, which would throw for these codes
  // instead of recording that the clip failed.
  if (flag === 2 || flag === 3 || ENDED_CODES.includes(answer.code as number)) {
    const reason = textOf(errorMessage) || answer.reason || 'Kie Veo task failed';
    return { status: 'error', providerState: 'failed', errorMessage: reason };
  }
  if (flag !== 1) {
    if (answer.code !== 200) throw refusalOfStatus(answer, 'Kie Veo status error');
    return { status: 'pending', providerState: 'running' };
  }
  const resultUrls = extractKieResultUrls(fieldsOf(response));
  if (resultUrls.length > 0) return { status: 'success', providerState: 'success', resultUrls };
  throw finishedWithoutResult('Kie Veo completed but returned no result URLs');
}

/** The code with which Kie says that it has no such task. */
const UNKNOWN_TASK = 422;

/**
 * The unknown-task code becomes 404 in a copy, so the caller's answer stays unchanged.
 */
const refusalOfStatus = (answer: KieAnswer, what: string) =>
  refusalOf(
    answer.code === UNKNOWN_TASK ? { ...answer, statusCode: 404 } : answer,
    what,
    'Unknown error',
  );

/** The parsed result of a task. Its fields differ from model to model. */
export function parseKieResultJson(result: unknown, label: string): Fields {
  if (typeof result !== 'string') return asObject(result) ?? {};
  // Empty text is read as an empty object, so the caller reports missing URLs and not malformed
  // JSON.
  const parsed = parseJson(result || '{}');
  if (parsed !== undefined) return fieldsOf(parsed);
  throw finishedWithoutResult(`${label} completed but returned malformed resultJson`);
}

const INNER_NAMES = ['resultUrls', 'urls', 'url', 'videoUrl'];
const NAMES = [
  'resultUrls',
  'result_urls',
  'urls',
  'url',
  'videoUrl',
  'video_url',
  'outputUrl',
  'output_url',
];

/**
 * Takes the first filled field, with the outer names before those inside result and data. For
 * example, { result: { url: "a" } } gives ["a"].
 */
export function extractKieResultUrls(result: Fields): string[] {
  const valuesOf = (names: string[], fields: Fields) => names.map((name) => fields[name]);
  const found = [
    ...valuesOf(NAMES, result),
    ...valuesOf(INNER_NAMES, fieldsOf(result.result)),
    ...valuesOf(INNER_NAMES, fieldsOf(result.data)),
  ].find((value) => Array.isArray(value) || textOf(value));
  // Puts a single address and a list into the same form, and drops entries without text. If
  // nothing was found, the list is empty.
  return [found].flat().map(textOf).filter(Boolean);
}

/** The cost of a task, which Kie counts in credits. */
export function extractKieTaskUsage(data: Fields) {
  // Credits consumed also serve as the cost, ahead of the other cost fields: "12" credits and a
  // cost of 3 give a providerCost of 12.
  const creditsConsumed = normalizeKieNumericValue(data.creditsConsumed ?? data.credits_consumed);
  return withoutUndefined({
    creditsConsumed,
    costTime: normalizeKieNumericValue(data.costTime ?? data.cost_time),
    providerCost:
      creditsConsumed ?? normalizeKieNumericValue(data.cost ?? data.price ?? data.credits),
  });
}

/** A number that Kie may send as text. */
const normalizeKieNumericValue = (value: unknown) =>
  numberOf(textOf(value) ? Number(value) : value);
