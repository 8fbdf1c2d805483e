/*
 * Checks the names of running processes with a second, real Node process, since a lock has to end
 * with its holder. The other process prints its name once it has joined, is killed, and must then
 * count as gone.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { joinLivingProcesses } from './living-processes.ts';

test('a process is running until it is killed, and leaves nothing behind', async () => {
  const libraryDir = temporaryFolder('processes');
  const module = new URL('living-processes.ts', import.meta.url).href;
  // Frequent garbage collection would close a lock that nothing refers to, and the name would
  // wrongly count as ended.
  const program = `
    import { joinLivingProcesses } from ${JSON.stringify(module)};
    console.log(joinLivingProcesses(${JSON.stringify(libraryDir)}).own);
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
  const processes = joinLivingProcesses(libraryDir);
  expect(processes.isRunning(processes.own!)).toBe(true);
  expect(processes.isRunning(name)).toBe(true);
  // SIGKILL leaves no time for exit handlers, so the system itself must release the lock.
  other.kill('SIGKILL');
  await once(other, 'exit');
  expect(processes.isRunning(name)).toBe(false);
  // Joining again clears the file of the killed process but keeps the first name, which is still
  // locked.
  const { own } = joinLivingProcesses(libraryDir);
  const files = readdirSync(join(libraryDir, '.processes')).filter((file) => !file.startsWith('.'));
  expect(files.sort()).toEqual([processes.own, own].sort());
});
