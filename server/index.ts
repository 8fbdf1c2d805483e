import './load-environment.ts';
import { join } from 'node:path';
import { messageOf } from '../shared/failure.ts';
import { createApp } from './app.ts';
import { createAppLocals } from './app-locals.ts';
import { APPLICATION_FOLDER, configFolder } from './application-folder.ts';
import { openDatabase } from './db/database.ts';
import { createGenerationJobs } from './db/generation-jobs.ts';
import { warnOfMissingKeys } from './missing-keys.ts';
import { createGenerationService } from './services/generation/index.ts';
import { GENERATION_PROVIDERS } from './services/providers/index.ts';
import { startServer } from './start-server.ts';
import { createLibraryFolders, resolveLibraryDir } from './utils/library-dir.ts';

const { env } = process;

try {
  if (env.MORLAVEX_BACKEND_CAPABILITY_TOKEN) endWithTheShell();
  const parts = buildParts();
  const server = startServer(createApp(parts), Number(env.PORT || 3001)).once('error', fail);
  // Not before the port is ours: another backend may still be serving the jobs of this library.
  server.once('listening', () => {
    const { stop } = parts.generations.startGenerationRecoveryReconciliation(parts.appLocals);
    server.once('close', stop);
  });
} catch (error) {
  fail(error);
}

function buildParts() {
  const libraryDir = resolveLibraryDir(join(APPLICATION_FOLDER, 'library'));
  env.LIBRARY_DIR = libraryDir;
  createLibraryFolders(libraryDir);
  const generationJobs = createGenerationJobs(openDatabase(libraryDir));
  warnOfMissingKeys(GENERATION_PROVIDERS);
  return {
    libraryDir,
    generationJobs,
    generations: createGenerationService({ jobs: generationJobs }),
    appLocals: createAppLocals({ libraryDir, configDir: configFolder() }),
    pageDir: env.NODE_ENV === 'production' ? join(APPLICATION_FOLDER, 'dist') : undefined,
    capabilityToken: env.MORLAVEX_BACKEND_CAPABILITY_TOKEN,
    windowToken: env.MORLAVEX_BACKEND_WINDOW_TOKEN,
    pageUrl: env.MORLAVEX_PAGE_URL,
  };
}

/** The shell holds the other end of standard input, so a killed shell leaves no backend behind. */
function endWithTheShell() {
  process.stdin.once('close', () => process.exit()).resume();
}

function fail(error: unknown) {
  const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
  const reason = isTaken ? `Port ${env.PORT || 3001} is already in use.` : messageOf(error);
  console.error(`[Startup] The backend cannot start. ${reason}`);
  process.exit(1);
}
