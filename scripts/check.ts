import { spawn } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildWhenChanged } from './build.ts';
import { installMissingTools } from './machine.ts';
import { run } from './run.js';

const bin = (name: string) => join(import.meta.dirname, '../node_modules', name);

/** When more test files fail, the cause is hardly a busy machine, so they aren't run again. */
const MOST_TRIED_AGAIN = 5;

process.exitCode = await check(process.argv.slice(2));

/** Runs all checks or, with arguments, only the tests that they name. */
async function check(filters: string[]) {
  if (installMissingTools('browser', 'ffmpeg', 'downloads', 'display').length > 0) return 1;
  await buildWhenChanged();
  if (filters.length > 0) return vitest(...filters);

  const outcomes = await Promise.all([
    runInBackground('Format and lint', bin('@biomejs/biome/bin/biome'), 'ci', '--colors=off'),
    runInBackground('Types', bin('typescript/bin/tsc'), '-p', '.'),
    runInBackground('Types of the page', bin('typescript/bin/tsc'), '-p', 'src'),
  ]);
  const modules = await runTests('--exclude', 'tests/**');
  // Each of these tests starts whole applications, so more at a time would only be slower.
  const journeys = await runTests('tests/', '--maxWorkers', '4');
  return outcomes.every(Boolean) ? modules || journeys : 1;
}

function vitest(...options: string[]) {
  return run(process.execPath, [bin('vitest/vitest.mjs'), 'run', ...options]);
}

/** Runs the tests, and failed files a second time, one after the other. */
async function runTests(...options: string[]) {
  const folder = await mkdtemp(join(tmpdir(), 'morlavex-tests-'));
  try {
    const report = join(folder, 'report.json');
    const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
    const outcome = await vitest(...options, ...reporters);
    if (outcome === 0) return 0;
    const { testResults }: Report = JSON.parse(await readFile(report, 'utf8'));
    const failed = testResults.filter(({ status }) => status !== 'passed').map(({ name }) => name);
    if (failed.length === 0 || failed.length > MOST_TRIED_AGAIN) return outcome;
    // A timeout on a busy machine succeeds the second time; a real fault fails again.
    console.log(`\nOnce more, one after the other:\n${failed.join('\n')}`);
    return await vitest(...failed, '--maxWorkers', '1');
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

interface Report {
  testResults: { name: string; status: string }[];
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
