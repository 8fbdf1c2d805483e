import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildWhenChanged } from './build.ts';
import { bringTools } from './machine.ts';
import { run } from './run.js';

const bin = (name: string) => join(import.meta.dirname, '../node_modules', name);

process.exitCode = await check(process.argv.slice(2));

/** All checks; with arguments, only the tests that they name. */
async function check(filters: string[]) {
  if (bringTools('browser', 'ffmpeg', 'display').length > 0) return 1;
  await buildWhenChanged();
  const vitest = (...options: string[]) =>
    run(process.execPath, [bin('vitest/vitest.mjs'), 'run', ...options]);
  if (filters.length > 0) return vitest(...filters);

  const outcomes = await Promise.all([
    quietly('Format and lint', bin('@biomejs/biome/bin/biome'), 'ci', '--colors=off'),
    quietly('Types', bin('typescript/bin/tsc'), '-p', '.'),
    quietly('Types of the page', bin('typescript/bin/tsc'), '-p', 'src'),
  ]);
  const modules = await vitest('--exclude', 'tests/**');
  // Each of these starts whole applications: more at a time only wait for one another.
  const journeys = await vitest('tests/', '--maxWorkers', '3');
  return outcomes.every(Boolean) ? modules || journeys : 1;
}

/** Runs one check beside the others and prints what it said only when it failed. */
function quietly(name: string, ...command: string[]) {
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
