import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildWhenChanged } from './build.ts';
import { startCloudUnlessConfigured } from './cloud.ts';
import { hasDisplay, installMissingTools } from './machine.ts';
import { run } from './run.js';

const root = join(import.meta.dirname, '..');

process.exitCode = await launch(process.argv.slice(2));

async function launch(args: string[]) {
  // Comes first, since the tool checks and the cloud read their settings from the environment.
  if (existsSync('.env.local')) process.loadEnvFile('.env.local');
  const electron = installedElectron();
  const missing = electron
    ? installMissingTools('ffmpeg', 'downloads')
    : installMissingTools('browser', 'ffmpeg', 'downloads');
  // Only a missing browser ends the start; for the other tools, the printed hint is enough.
  if (missing.includes('browser')) return 1;
  if (process.platform === 'linux' && !hasDisplay()) {
    console.error(
      'There is no display to open a window on. This needs none: npm run serve. With the packages xvfb and xauth, this brings one: xvfb-run npm start',
    );
    return 1;
  }

  await buildWhenChanged({ electron: electron !== undefined });
  const cloud = await startCloudUnlessConfigured();
  try {
    if (electron) {
      console.log('Opening Morlavex with Electron.');
      // Electron refuses to run as root without this.
      const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
      // Without `await`, the `finally` block would close the cloud while the window is still open.
      return await run(electron, [...asRoot, root, ...args]);
    }
    console.log(
      'Opening Morlavex in an installed browser, since Electron is not here (npx install-electron).',
    );
    const standIn = join(root, 'sandbox/desktop/register.js');
    return await run(process.execPath, ['--import', standIn, join(root, 'shell/main.ts'), ...args]);
  } finally {
    await cloud?.close();
  }
}

/**
 * The path of Electron's program, if it is installed. Importing its package would start a download.
 */
function installedElectron() {
  const folder = join(root, 'node_modules/electron');
  // The file names the program within `dist`. Both are checked, so a pointer without its program
  // counts as not installed.
  const pointer = join(folder, 'path.txt');
  if (!existsSync(pointer)) return undefined;
  const program = join(folder, 'dist', readFileSync(pointer, 'utf8').trim());
  return existsSync(program) ? program : undefined;
}
