import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { packageApplication } from '../../scripts/package-application.ts';
import type { Profile } from './application.ts';

const register = join(import.meta.dirname, '../../sandbox/desktop/register.ts');

/**
 * Packs the application on the stand-in for Electron's program, and lets the profile start it as an
 * icon does: without any settings, and in another folder. Returns the folder of the application.
 */
export async function installApplication(profile: Profile, buildEnvironment: NodeJS.ProcessEnv) {
  const { folder, cloud, env } = profile;
  const runtime = join(folder, 'runtime');
  mkdirSync(join(runtime, 'resources'), { recursive: true });
  const program = join(runtime, 'electron');
  writeFileSync(program, programText(env));
  chmodSync(program, 0o755);

  const before = { ...process.env };
  Object.assign(process.env, cloud.settings, buildEnvironment);
  try {
    await packageApplication({
      output: join(folder, 'release'),
      electronDist: runtime,
      isFolderOnly: true,
      config: { electronFuses: null },
    });
  } finally {
    process.env = before;
  }
  const installed = join(folder, 'release/linux-unpacked');
  profile.command = [join(installed, 'morlavex')];
  profile.startFolder = '/';
  profile.userData = join(folder, '.config/Morlavex');
  profile.libraryDir = join(profile.userData, 'library');
  profile.env = { HOME: folder, DISPLAY: env.DISPLAY, TMPDIR: env.TMPDIR };
  return installed;
}

/** Electron's program reads the application beside it. The rest is for the test. */
const programText = ({ MORLAVEX_SANDBOX_BROWSER_SWITCHES }: NodeJS.ProcessEnv) => `#!/bin/sh
export MORLAVEX_SANDBOX_DEBUG_PORT=0
export MORLAVEX_SANDBOX_BROWSER_SWITCHES='${MORLAVEX_SANDBOX_BROWSER_SWITCHES}'
here=$(dirname "$(readlink -f "$0")")
exec '${process.execPath}' --import '${register}' "$here/resources/app/dist/shell/main.cjs" "$@"
`;
