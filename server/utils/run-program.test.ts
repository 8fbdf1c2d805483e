import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { runProgram } from './run-program.ts';

test.each(['SIGTERM', 'SIGHUP'] as const)(
  'a program ends with the process that runs it, also when that gets %s',
  async (signal) => {
    const note = join(temporaryFolder('program'), 'pid');
    const work = `fs.writeFileSync(${JSON.stringify(note)}, String(process.pid)); setInterval(() => {}, 1000)`;
    const script = `import { runProgram } from '${new URL('./run-program.ts', import.meta.url)}';
    runProgram(process.execPath, ['-e', ${JSON.stringify(work)}], { label: 'Work' });`;
    const owner = spawn(process.execPath, ['--input-type=module', '-e', script]);
    await expect.poll(() => existsSync(note) && readFileSync(note, 'utf8')).toMatch(/\d/);
    const program = Number(readFileSync(note, 'utf8'));
    expect(isRunning(program)).toBe(true);
    owner.kill(signal);
    await expect.poll(() => isRunning(program)).toBe(false);
  },
);

test('a program that talks without end is ended before it fills the memory', async () => {
  const talk = "const talk = () => process.stdout.write('x'.repeat(1e6), talk); talk()";
  const run = runProgram(process.execPath, ['-e', talk], { label: 'Talk', timeoutMs: 600_000 });
  await expect(run).rejects.toThrow('SIGKILL');
});

function isRunning(pid: number) {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
