/*
 * Turns Runware's answers about a task into a record that is pending, successful or failed.
 * getRunwareTaskRecord asks for the state and first sorts out errors that say nothing about the
 * task itself. taskRecordFromPayload then reads the items, and also serves the answer to a new
 * image order. Returning an error record ends the task, while most troubles of the look-up are
 * thrown, so that a paid task isn't written off because of them.
 */
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import { finishedWithoutResult, isPassingTrouble } from '../../../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../../../shared/services/paid-request.ts';
import type { GeneratedMedia, ProviderTaskRecord } from '../providers/provider-adapter.ts';
import {
  askRunware,
  errorOf,
  isRecoverableRunwareTimeout,
  isUnknownTask,
  type RunwareAnswer,
  reasonOf,
  statusOf,
} from './api.ts';

/**
 * Without further details, a task is read as a video with one result.
 */
interface WantedTask {
  taskId: string;
  type?: 'image' | 'video';
  /** The number of pictures that were ordered. */
  expectedResults?: number;
}

/**
 * Runware's own word for the state in lower case, or a substitute such as "queued" or "recovering"
 * where it gives none.
 */
export interface RunwareTaskRecord extends ProviderTaskRecord {
  providerState: string;
}

const FAILED = ['error', 'failed', 'cancelled', 'canceled'];
/** HTTP statuses that concern the account and not the task. */
const ABOUT_ACCOUNT = [401, 402, 403];
/** How long after an order an unknown task may still be on its way. */
const ARRIVAL_MS = 60_000;
/** After this time, missing pictures are given up, so that the finished ones are delivered. */
const LONGEST_DRAWING_MS = 30 * 60_000;

export async function getRunwareTaskRecord({
  apiKey,
  orderedAt = 0,
  ...wanted
}: WantedTask & { apiKey: string; orderedAt?: number }): Promise<RunwareTaskRecord> {
  const { taskId } = wanted;
  // Without a known order time the age is huge, so an unknown task fails at once instead of
  // counting as on its way.
  const age = Date.now() - orderedAt;
  if (!taskId) throw new Failure('Runware task recovery requires a taskId');
  const label = 'Runware task status';
  const answer = await askRunware({ taskType: 'getResponse', taskUUID: taskId }, apiKey, label);
  // If an item names the task, errors are left to taskRecordFromPayload, since one failed picture
  // must not hide the finished ones.
  const isTold = answer.items.some(({ taskUUID }) => taskUUID === taskId);
  const error = isTold ? undefined : errorOf(answer, taskId);
  // A new order may not have arrived yet: after 20 seconds it is still queued, after 90 seconds it
  // has failed.
  if (error && isUnknownTask(error)) {
    return age < ARRIVAL_MS
      ? { status: 'pending', providerState: 'queued' }
      : failed({
          ...error,
          message: `Runware knows nothing of this order. ${MAY_HAVE_BEEN_CHARGED}`,
        });
  }
  const status = (error && statusOf(error, answer.statusCode)) ?? 0;
  // An error ends the task only if it names the task and concerns neither the account nor a
  // passing trouble. A 401 for a wrong key, for example, is thrown, and the task can be looked up
  // again.
  const isAboutTask =
    error?.taskUUID === taskId && !ABOUT_ACCOUNT.includes(status) && !isPassingTrouble(status);
  if (error && !isAboutTask) {
    const details = { statusCode: status, retryAfterMs: answer.retryAfterMs };
    throw new Failure(`${label} failed: ${reasonOf(error, `HTTP ${status}`)}`, details);
  }
  // With only one picture expected, an order of 4 that has 2 finished pictures after 30 minutes is
  // delivered with these 2. The order time must be known, or else every order would count as late.
  const isLate = orderedAt > 0 && age > LONGEST_DRAWING_MS;
  return taskRecordFromPayload(answer, isLate ? { ...wanted, expectedResults: 1 } : wanted);
}

/** The state of a task, read from an answer about it. */
export function taskRecordFromPayload(
  answer: RunwareAnswer,
  { taskId, type = 'video', expectedResults = 1 }: WantedTask,
): RunwareTaskRecord {
  const items = answer.items.filter(({ taskUUID }) => taskUUID === taskId);
  // All items report success but none holds a result, so waiting longer would be pointless.
  if (items.length > 0 && items.every(isEmpty) && answer.errors.length === 0) {
    throw finishedWithoutResult('Runware finished the task without a result');
  }
  if (type === 'image' && items.length > 0) {
    // A failed picture may also be listed among the errors.
    const errors = answer.errors.filter(
      (one) => one.taskUUID === taskId && !isRecoverableRunwareTimeout(one),
    );
    // The added status lets hasFailed recognise these errors as failed pictures. Each then counts
    // as a withheld result, so 3 pictures and 1 failure complete an order of 4.
    const failures = errors.map((one) => ({ ...one, status: 'error' }));
    return readPictures([...items, ...failures], expectedResults);
  }
  // An item with a video address is preferred, because the first item may hold only a state.
  const clip = items.find(({ videoURL }) => textOf(videoURL)) ?? items[0];
  // A finished clip outweighs any error in the same answer.
  const error = textOf(clip?.videoURL) ? undefined : errorOf(answer, taskId);
  // A timeout isn't final, so the task stays pending and can be asked about again.
  if (error && isRecoverableRunwareTimeout(error, statusOf(error, answer.statusCode))) {
    return { status: 'pending', providerState: 'recovering' };
  }
  if (error) return failed(error, answer.statusCode);
  // Neither an item nor an error means that Runware has accepted the task but has nothing to
  // report.
  return clip ? readClip(clip) : { status: 'pending', providerState: 'queued' };
}

const stateOf = ({ status }: Fields) => textOf(status).toLowerCase();
const hasFailed = (item: Fields) => FAILED.includes(stateOf(item));
/** Whether the item is finished, but without a picture or a clip. */
const isEmpty = (item: Fields) =>
  stateOf(item) === 'success' && !pictureOf(item) && !textOf(item.videoURL);

/**
 * The whole item is kept as the provider's error, while the message and status are picked from its
 * various fields.
 */
function failed(item: Fields, httpStatus?: number): RunwareTaskRecord {
  return {
    status: 'error',
    providerState: stateOf(item) || 'error',
    providerError: item,
    errorMessage: reasonOf(item, 'Runware task failed'),
    statusCode: statusOf(item, httpStatus),
  };
}

/**
 * The state of several pictures. A failed one doesn't affect the others, which have been paid for.
 */
function readPictures(items: Fields[], expected: number): RunwareTaskRecord {
  const media = items.map(pictureOf).filter((one) => one !== undefined);
  const mayCome = media.length < items.length || !items.some(hasFailed);
  if (media.length < expected && mayCome) return { status: 'pending', providerState: 'processing' };
  if (items.every(hasFailed)) return failed(items[0]!);
  return { status: 'success', providerState: 'success', media, ...costsOf(items) };
}

/**
 * Encoded data is preferred to an address. Of a data URI, only the part after the comma is
 * decoded. A failed item gives its reason in place of a picture, and undefined means that the
 * picture is still to come.
 */
function pictureOf(item: Fields): GeneratedMedia | undefined {
  const { imageBase64Data: data, imageDataURI: dataUrl, imageURL: url } = item;
  const encoded = textOf(data) || textOf(dataUrl).split(',')[1];
  if (encoded) return { bytes: Buffer.from(encoded, 'base64'), extension: 'png' };
  if (textOf(url)) return { url: textOf(url) };
  return hasFailed(item) ? { withheld: reasonOf(item, 'Runware task failed') } : undefined;
}

function readClip(item: Fields): RunwareTaskRecord {
  const url = textOf(item.videoURL);
  // If no state is given, the address decides: with one the clip is finished, without one it is in
  // progress.
  const providerState = stateOf(item) || (url ? 'success' : 'processing');
  if (url) {
    // The nested outputs are searched for the draft's id before the item itself, and the first one
    // that isn't empty is used.
    const drafts = [...listOf(item.outputs).map(fieldsOf), item];
    const draftId = drafts.map(({ draftCache }) => textOf(draftCache)).find(Boolean);
    return { status: 'success', providerState, resultUrls: [url], draftId, ...costsOf([item]) };
  }
  if (hasFailed(item)) return failed(item);
  const { progress } = item;
  // Spreading false adds nothing, so the record has no progress field unless Runware sends a
  // number.
  const known = typeof progress === 'number' && { progress };
  return { status: 'pending', providerState, ...known };
}

/** The costs that Runware reports, if any. */
function costsOf(items: Fields[]) {
  // Costs that aren't finite numbers are skipped. If none remain, both fields are absent, so that
  // an unknown cost doesn't look like 0.
  const resultCosts = items.map(({ cost }) => cost).filter(Number.isFinite) as number[];
  const cost = resultCosts.reduce((total, one) => total + one, 0);
  return resultCosts.length > 0 ? { cost, resultCosts } : {};
}
