/*
 * Tests two services of prepare.js on throwaway projects: finding files that root has left behind,
 * and running a program with Node 24. The first test changes real file owners, so it runs as root
 * or is skipped. The second runs the script in a child process, with a small program in npm's
 * place, and judges it by what that child prints.
 */
import { execFile } from 'node:child_process';
import { chownSync, cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { hasFilesOfRoot } from './prepare.js';

const runFile = promisify(execFile);

// Only root can give files to others.
test.runIf(process.getuid?.() === 0)(
  'who started Morlavex with sudo once learns how to get the files back',
  () => {
    const user = 4711;
    const project = temporaryFolder('project');
    // Asked before the first chown: a project folder that still belongs to root itself must not
    // count.
    expect(hasFilesOfRoot(project, user)).toBe(false);
    chownSync(project, user, user);
    const config = join(project, 'config');
    mkdirSync(config);
    chownSync(config, user, user);
    expect(hasFilesOfRoot(project, user)).toBe(false);
    // Written by root into a folder of the user, one level down, so the search has to look inside
    // subfolders.
    writeFileSync(join(config, 'api-keys.json'), '{}');
    expect(hasFilesOfRoot(project, user)).toBe(true);
  },
);

test('where npm ignores the scripts of packages, Node 24 still comes along', async () => {
  const project = temporaryFolder('project');
  cpSync(import.meta.dirname, join(project, 'scripts'), { recursive: true });
  writeFileSync(join(project, 'package.json'), '{ "type": "module" }');
  writeFileSync(join(project, 'program.js'), 'console.log("runs")');
  // Stands in for npm, whose "ci" leaves out the program of the package "node".
  writeFileSync(
    join(project, 'npm.js'),
    `import { mkdirSync, symlinkSync } from 'node:fs';
     if (!process.argv.includes('--ignore-scripts=false')) process.exit(1);
     mkdirSync('node_modules/node/bin', { recursive: true });
     symlinkSync(process.execPath, 'node_modules/node/bin/node');`,
  );
  // The version is replaced before the dynamic import. A static import would be evaluated first,
  // and prepare.js could then see the real version while it loads.
  const start = `
    Object.defineProperty(process, 'versions', { value: { node: '20.0.0' } });
    const { runWithNode24 } = await import('./scripts/prepare.js');
    await runWithNode24('program.js');`;
  const options = {
    cwd: project,
    env: { ...process.env, npm_execpath: join(project, 'npm.js') },
  };
  const { stdout } = await runFile(process.execPath, ['--input-type=module', '-e', start], options);
  expect(stdout).toBe('runs\n');
});
