/*
 * Sets up the generation service on a temporary library and lets a test call its handlers without
 * a web server. The provider's work is done by four mocks, which the test can reprogram and
 * inspect: two generate media, one reads a task and one cancels it. The jobs, the folder and the
 * mocks belong to the bench, not to a service, so they outlive each service that `start` creates.
 * `call` passes a request to a handler and collects the answer as a client would see it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { openDatabase } from '../db/database.ts';
import { createGenerationJobs } from '../db/generation-jobs.ts';
import { requireFalKey } from '../services/fal/index.ts';
import { createGenerationService } from '../services/generation/index.ts';
import type { HandlerRequest, HandlerResponse } from '../services/generation/parts.ts';
import { createLibraryFolders } from '../services/library/library-dir.ts';
import type {
  BackendSettings,
  GeneratedResult,
  GenerationProvider,
} from '../services/providers/provider.ts';
import type {
  ImageAdapterRequest,
  ProviderTaskRecord,
  VideoAdapterRequest,
} from '../services/providers/provider-adapter.ts';
import type { LivingProcesses } from '../utils/living-processes.ts';
import { temporaryFolder } from './temporary-folder.ts';

export const FAL_KEY = 'fal-secret-0123456789';

/**
 * A temporary library with a database and the generation service, whose provider is controlled by
 * the test.
 */
export function createGenerationBench() {
  const libraryDir = temporaryFolder('generation');
  createLibraryFolders(libraryDir);
  // The folder is given in the environment here and in `settings` below; both must name the same
  // one.
  vi.stubEnv('LIBRARY_DIR', libraryDir);
  const database = openDatabase(libraryDir);
  // Vitest runs these callbacks in reverse order, so the database is closed before temporaryFolder
  // deletes the folder that holds it.
  onTestFinished(() => {
    database.getDb().close();
    vi.unstubAllEnvs();
  });

  const images = vi.fn(
    async (_request: ImageAdapterRequest): Promise<GeneratedResult> => picture('one'),
  );
  const videos = vi.fn(
    async (_request: VideoAdapterRequest): Promise<GeneratedResult> => clip('one'),
  );
  // A task stays pending until the test gives this mock another answer.
  const readTask = vi.fn(
    async (_taskId: string): Promise<ProviderTaskRecord> => ({ status: 'pending' }),
  );
  const cancelTask = vi.fn(async (_taskId: string): Promise<void> => {});
  // The prefix decides: "fal-known-a" is served, for images and videos alike, while "fal-other"
  // has no provider here.
  const serves = (modelId: string) => modelId.startsWith('fal-known');
  const provider: GenerationProvider = {
    id: 'fal',
    label: 'Fal',
    keys: ['FAL_API_KEY'],
    credential: ({ FAL_API_KEY }) => requireFalKey(FAL_API_KEY),
    checkKeys: async () => {},
    images: { serves, generate: images },
    videos: [{ serves, generate: videos }],
    tasks: [
      {
        id: 'fal',
        providerLabel: 'Fal',
        waitingLabel: 'Waiting on Fal',
        resumes: ['image', 'video'],
        reads: ({ providerId }) => providerId === 'fal',
        // The mocks get the bare task id instead of the job, so a test can check their calls
        // against a plain string.
        recover: (job) => readTask(job.providerTaskId!),
        cancel: (job) => cancelTask(job.providerTaskId!),
      },
    ],
  };
  const settings: BackendSettings = {
    LIBRARY_DIR: libraryDir,
    IMAGES_DIR: join(libraryDir, 'images'),
    VIDEOS_DIR: join(libraryDir, 'videos'),
    AUDIOS_DIR: join(libraryDir, 'audios'),
    FAL_API_KEY: FAL_KEY,
  };
  const jobs = createGenerationJobs(database);
  // Names that begin with a dot are left out, so a test sees the ordinary files alone.
  const files = (folder: 'images' | 'videos') =>
    readdirSync(join(libraryDir, folder)).filter((name) => !name.startsWith('.'));

  // A second `start` gets a new service over the same jobs, which is how a test plays a restart.
  return {
    libraryDir,
    jobs,
    settings,
    images,
    videos,
    readTask,
    cancelTask,
    files,
    /** Creates the service as it is after a start of the backend. */
    start: (processes?: LivingProcesses) =>
      createGenerationService({ jobs, providers: [provider], processes }),
    sidecar: (id: string, folder = 'images') =>
      JSON.parse(readFileSync(join(libraryDir, folder, `${id}.json`), 'utf8')),
    async call(
      handler: (request: HandlerRequest, response: HandlerResponse) => Promise<unknown>,
      request: Omit<HandlerRequest, 'settings'>,
    ) {
      // The status stays 200 unless the handler sets another.
      const answer = { status: 200, body: {} as Record<string, unknown> };
      const response: HandlerResponse = {
        // Returns the response itself, so that a handler can write `status(404).json(...)`.
        status(code) {
          answer.status = code;
          return response;
        },
        // The trip through JSON gives the body as it would arrive: a field that is undefined
        // disappears, and a date becomes a string.
        json: (value) => {
          answer.body = JSON.parse(JSON.stringify(value));
        },
      };
      await handler({ ...request, settings }, response);
      return answer;
    },
  };
}

/**
 * The bytes are just the text, not a real picture: picture('one') holds three bytes. Code that
 * decodes the image needs a real one.
 */
export const picture = (content: string): GeneratedResult => ({
  media: { bytes: Buffer.from(content), extension: 'png' },
});

export const clip = (content: string): GeneratedResult => ({
  media: { bytes: Buffer.from(content), extension: 'mp4' },
});
