/*
 * Makes the installers in `release` and exits with 0, or with the code of a failed Electron
 * download. Settings are loaded first, since the warnings and the packaging read them from the
 * environment.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { packageApplication } from './package-application.ts';
import { warnOfMissingSignIn } from './public-settings.ts';
import { run } from './run.js';

const root = join(import.meta.dirname, '..');
const electron = join(root, 'node_modules/electron');

process.exitCode = await makeInstallers(process.argv.slice(2));

/** Creates the installers for the current system. */
async function makeInstallers(options: string[]) {
  if (existsSync('.env.production')) process.loadEnvFile('.env.production');
  warnOfMissingSignIn();
  if (!process.env.APP_UPDATE_BASE_URL) {
    console.warn('No updates will come: APP_UPDATE_BASE_URL is not set.');
  }
  // Electron's own install script writes `path.txt`, so without that file the program is
  // downloaded now; packaging needs its `dist` folder.
  if (!existsSync(join(electron, 'path.txt'))) {
    const code = await run(process.execPath, [join(electron, 'install.js')]);
    if (code !== 0) {
      console.error('Electron could not be downloaded: see above.');
      return code;
    }
  }
  await packageApplication({
    output: join(root, 'release'),
    electronDist: join(electron, 'dist'),
    isFolderOnly: options.includes('--dir'),
  });
  return 0;
}
