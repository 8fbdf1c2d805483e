import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { joinLivingProcesses } from './living-processes.ts';

test('a process is running until it is killed, and leaves nothing behind', async () => {
  const folder = temporaryFolder('processes');
  const module = new URL('living-processes.ts', import.meta.url).href;
  const program = `
    import { joinLivingProcesses } from ${JSON.stringify(module)};
    console.log(joinLivingProcesses(${JSON.stringify(folder)}).own);
    setInterval(() => globalThis.gc(), 10);
  `;
  const other = spawn(process.execPath, [
    '--expose-gc',
    '--input-type=module-typescript',
    '--eval',
    program,
  ]);
  const [output] = await once(other.stdout, 'data');
  const name = String(output).trim();
  const processes = joinLivingProcesses(folder);
  expect(processes.isRunning(processes.own!)).toBe(true);
  expect(processes.isRunning(name)).toBe(true);
  other.kill('SIGKILL');
  await once(other, 'exit');
  expect(processes.isRunning(name)).toBe(false);
  const { own } = joinLivingProcesses(folder);
  const files = readdirSync(folder).filter((file) => !file.startsWith('.'));
  expect(files.sort()).toEqual([processes.own, own].sort());
});
