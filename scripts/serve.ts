/*
 * Prepares settings, tools, cloud and page in turn, then runs the backend in a child process whose
 * exit code becomes that of the script.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { buildWhenChanged } from './build.ts';
import { startCloudUnlessConfigured } from './cloud.ts';
import { installMissingTools } from './machine.ts';
import { warnOfMissingSignIn } from './public-settings.ts';
import { run } from './run.js';

process.exitCode = await serve();

/** Serves the page to a browser, with the backend. */
async function serve() {
  if (existsSync('.env.production')) process.loadEnvFile('.env.production');
  installMissingTools('ffmpeg', 'downloads');
  const cloud = await startCloudUnlessConfigured();
  warnOfMissingSignIn();
  try {
    await buildWhenChanged();
    const env = { ...process.env, NODE_ENV: 'production' };
    const backend = join(import.meta.dirname, '../server/index.ts');
    // The await keeps the finally block waiting for the backend's exit. With a bare return, the
    // cloud would be closed while the backend still runs.
    return await run(process.execPath, [backend], { env });
  } finally {
    await cloud?.close();
  }
}
