import { mkdirSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { readJson, writeFileAtomic } from '../../utils/files.ts';
import type { SavedOutput } from './export-media.ts';
import type { CredentialMode } from './generation-models.ts';
import type { PinnedDirectory } from './working-directory.ts';

type Status =
  'queued' | 'running' | 'save_pending' | 'succeeded' | 'save_failed' | 'failed' | 'interrupted';

export interface QuickGenerationJob extends PinnedDirectory {
  jobId: string;
  owner: string;
  requestHash: string;
  type: 'image' | 'video';
  modelId: string;
  credentialMode: CredentialMode;
  nodeId: string;
  workflowId: string;
  outputName?: string;
  /** How many results were ordered, when it was more than one. */
  ordered?: number;
  status: Status;
  createdAt: string;
  resultUrls?: string[];
  files?: SavedOutput[];
  error?: string;
}

export type PublicJob = ReturnType<typeof describeJob>;

/** The fields of a job that its agent may see. */
export function describeJob(job: QuickGenerationJob) {
  const { jobId, status, type, modelId, workingDirectory, files, error } = job;
  return {
    ok: true,
    jobId,
    status,
    type,
    modelId,
    workingDirectory,
    ...(files && { files }),
    ...(error && { error }),
  };
}

/** Stores each generation that an agent has started without a canvas, in a file of its own. */
export function createQuickJobs(configDir: string) {
  const turns = new Map<string, Promise<unknown>>();
  const folder = join(configDir, 'mcp-jobs');
  const fileOf = (jobId: string) => join(folder, `${jobId}.json`);

  return {
    /** Runs one operation at a time for each job. */
    inTurn<Result>(jobId: string, work: () => Promise<Result>) {
      const result = (turns.get(jobId) ?? Promise.resolve()).then(work);
      const turn = result
        .catch(() => {})
        .then(() => {
          if (turns.get(jobId) === turn) turns.delete(jobId);
        });
      turns.set(jobId, turn);
      return result;
    },

    read(jobId: string) {
      try {
        return readJson(fileOf(jobId)) as QuickGenerationJob | undefined;
      } catch {
        throw new Failure(
          'Saved generation cannot be read. Check Morlavex before starting another paid request.',
        );
      }
    },

    /** Whether there is a job with these inputs, whichever account was signed in. */
    async hasRequest(requestHash: string) {
      for (const name of await readdir(folder).catch(() => [])) {
        const job = await readFile(join(folder, name), 'utf8').catch(() => '');
        if (job.includes(requestHash)) return true;
      }
      return false;
    },

    write(job: QuickGenerationJob) {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      writeFileAtomic(fileOf(job.jobId), JSON.stringify(job), { secret: true });
      return describeJob(job);
    },
  };
}
