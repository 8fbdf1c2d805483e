import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildWhenChanged } from './build.ts';
import { installMissingTools } from './machine.ts';
import { run } from './run.js';

const bin = (name: string) => join(import.meta.dirname, '../node_modules', name);

process.exitCode = await check(process.argv.slice(2));

/**
 * Runs all checks or, with arguments, only the tests that they name. It ends with the first kind of
 * check that fails, so that the reason stands last.
 */
async function check(filters: string[]) {
  if (installMissingTools('browser', 'ffmpeg', 'downloads', 'display').length > 0) return 1;
  await buildWhenChanged();
  if (filters.length > 0) return vitest(...filters);

  const outcomes = await Promise.all([
    runInBackground('Format and lint', bin('@biomejs/biome/bin/biome'), 'ci', '--colors=off'),
    runInBackground('Types', bin('typescript/bin/tsc'), '-p', '.'),
    runInBackground('Types of the page', bin('typescript/bin/tsc'), '-p', 'src'),
  ]);
  if (!outcomes.every(Boolean)) return 1;
  const modules = await vitest('--project', '!journeys');
  if (modules) return modules;
  // Each of these tests starts whole applications, so more at a time would only be slower.
  return vitest('--project', 'journeys', '--maxWorkers', '4');
}

function vitest(...options: string[]) {
  return run(process.execPath, [bin('vitest/vitest.mjs'), 'run', ...options]);
}

/** Runs a check in the background and prints its output only if it fails. */
function runInBackground(name: string, ...command: string[]) {
  return new Promise<boolean>((done) => {
    const child = spawn(process.execPath, command);
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text) => {
        output += text;
      });
    }
    child.on('close', (code) => {
      console.log(code === 0 ? `✓ ${name}` : `✗ ${name}\n${output}`);
      done(code === 0);
    });
  });
}
