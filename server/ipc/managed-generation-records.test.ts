import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  managedGenerationStatus,
  newerGenerationStatus,
} from '../../shared/managed-generations.ts';
import { pictureOfOrder } from '../../shared/managed-media/morlavex-managed-media.ts';
import { saveAssetHistoryItem } from '../services/library/asset-history-store.ts';
import { mediaFoldersOf } from '../services/library/library-dir.ts';
import { PNG } from '../testing/media-samples.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { openManagedGenerationRecords } from './managed-generation-records.ts';
import { findSavedPictures } from './saved-pictures.ts';

let libraryDir: string;
let records: ReturnType<typeof openManagedGenerationRecords>;

beforeEach(() => {
  libraryDir = temporaryFolder('managed-generations');
  records = openManagedGenerationRecords(libraryDir);
});
afterEach(() => {
  vi.useRealTimers();
  records.close();
});

const begin = (jobId: string, fields: object = {}) =>
  records.begin({
    jobId,
    runId: 'run',
    workflowId: 'workflow',
    nodeId: 'node',
    type: 'image',
    model: 'model',
    prompt: '',
    ...fields,
  });
const task = { providerTaskId: 'task', providerTaskKind: 'videos' };
const result = (...resultUrls: string[]) => ({
  resultUrl: resultUrls[0]!,
  resultUrls,
  providerGeneration: { providerId: 'morlavex', modelId: 'model' },
});
const status = () => managedGenerationStatus(records.ofNode('node', 'workflow'));

test('an account goes on with its own tasks that are still running', () => {
  for (const jobId of ['running', 'refused', 'finished', 'of another']) begin(jobId);
  for (const jobId of ['running', 'refused', 'finished']) {
    records.keepTask(jobId, 'ada', task);
  }
  records.keepTask('of another', 'bob', task);
  records.fail('refused', { message: '' });
  records.succeed('finished', result('a'));
  const open = () => records.openTasksOf('ada').map(({ jobId }) => jobId);
  expect(open()).toEqual(['running']);
});

test('a start ends what was cut off before it had a task, and keeps the rest', () => {
  begin('cut off');
  begin('accepted');
  records.keepTask('accepted', 'ada', task);
  records.close();
  records = openManagedGenerationRecords(libraryDir);
  expect(records.find('cut off')).toMatchObject({
    status: 'failed',
    failure: { code: 'GENERATION_INTERRUPTED' },
  });
  expect(records.find('accepted')).toMatchObject({ status: 'running', failure: null });
  expect(begin('accepted')).toBe(false);
});

test('another application on the same library leaves what is being made alone', () => {
  const isRunning = (name: string) => name === 'first';
  const openAs = (own: string) =>
    openManagedGenerationRecords(libraryDir, undefined, { own, isRunning });
  records.close();
  records = openAs('ended');
  begin('cut off');
  records.close();
  records = openAs('first');
  begin('being made');
  const second = openAs('second');
  expect(second.find('being made')).toMatchObject({ status: 'running', failure: null });
  expect(second.find('cut off')).toMatchObject({ status: 'failed' });
  second.close();
});

test('a picture that was saved right before a kill belongs to its order', async () => {
  const folders = mediaFoldersOf(libraryDir);
  const picture = { type: 'images', data: PNG, isPaid: true, prompt: 'a fox' } as const;
  const { url } = await saveAssetHistoryItem({
    ...folders,
    ...picture,
    taskId: pictureOfOrder('job', 0),
    metadata: { providerId: 'morlavex' },
  });
  begin('job');
  records.close();
  records = openManagedGenerationRecords(libraryDir, ({ jobId }) =>
    findSavedPictures(folders.imagesDir, jobId),
  );
  expect(records.find('job')).toMatchObject({ status: 'succeeded', result: { resultUrl: url } });
});

test('the variations of a run count as one generation', () => {
  expect(status()).toBeUndefined();
  begin('older');
  records.succeed('older', result('old'));
  for (const number of [2, 1, 10]) begin(`job:variation:${number}`);
  records.succeed('job:variation:10', result('ten'));
  records.fail('job:variation:2', { message: 'No.' });
  expect(status()).toMatchObject({ status: 'pending' });
  records.succeed('job:variation:1', result('one'));
  expect(status()).toMatchObject({
    status: 'success',
    resultUrl: 'one',
    resultUrls: ['one', 'ten'],
  });
  begin('newer');
  records.fail('newer', { message: 'No.' });
  expect(status()).toMatchObject({ status: 'error', errorMessage: 'No.' });
});

test.each([
  [{ status: 'none' }, 'success'],
  [{ status: 'error', updatedAt: '2030-01-01T10:00:00Z' }, 'success'],
  [{ status: 'pending', generationStartedAt: '2030-01-01T12:00:00Z' }, 'pending'],
] as const)('beside %o of the backend, the node is in "%s"', (other, shown) => {
  const own = { status: 'success', generationStartedAt: '2030-01-01T11:00:00Z' } as const;
  expect(newerGenerationStatus(own, other).status).toBe(shown);
});
