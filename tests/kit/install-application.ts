import {
  appendFileSync,
  chmodSync,
  cpSync,
  mkdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import { packageApplication } from '../../scripts/package-application.ts';
import type { Profile } from './application.ts';

/** A key and a certificate for 127.0.0.1, which the installed application trusts. */
export const LOOPBACK_KEY = join(import.meta.dirname, '../fixtures/loopback.pem');
const register = join(import.meta.dirname, '../../sandbox/desktop/register.js');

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

  // The packer calls npm, which writes a log into its cache folder.
  const home = { HOME: folder, npm_config_cache: join(folder, '.npm') };
  // In tests the packer would link the packages' files, which only their owner may do.
  const copies = { VITEST: undefined };
  for (const [name, value] of Object.entries({
    ...home,
    ...copies,
    ...cloud.settings,
    ...buildEnvironment,
  })) {
    vi.stubEnv(name, value);
  }
  try {
    await packageApplication({
      output: join(folder, 'release'),
      electronDist: runtime,
      isFolderOnly: true,
      config: { electronFuses: null },
    });
  } finally {
    vi.unstubAllEnvs();
  }
  const installed = join(folder, 'release/linux-unpacked');
  // The installers add this file.
  const feed = `provider: generic\nurl: ${buildEnvironment.APP_UPDATE_BASE_URL}\n`;
  const cache = 'updaterCacheDirName: morlavex-updater\n';
  writeFileSync(join(installed, 'resources/app-update.yml'), feed + cache);
  profile.command = [join(installed, 'morlavex')];
  profile.startFolder = '/';
  profile.userData = join(folder, '.config/Morlavex');
  profile.libraryDir = join(profile.userData, 'library');
  profile.env = { HOME: folder, DISPLAY: env.DISPLAY, TMPDIR: env.TMPDIR };
  return installed;
}

/** A copy of an installed application with another version and website. */
export function makeNewerVersion(installed: string, version: string, websiteUrl: string) {
  const newer = `${installed}-${version}`;
  const resources = join(newer, 'resources');
  const isCopied = (path: string) => path !== join(installed, 'resources/node');
  cpSync(installed, newer, { recursive: true, filter: isCopied });
  symlinkSync(join(installed, 'resources/node'), join(resources, 'node'));
  const [manifest, settings] = ['package.json', '.env.production'].map((name) =>
    join(resources, 'app', name),
  ) as [string, string];
  writeFileSync(
    manifest,
    JSON.stringify(Object.assign(JSON.parse(readFileSync(manifest, 'utf8')), { version })),
  );
  appendFileSync(settings, `APP_WEBSITE_BASE_URL='${websiteUrl}'\n`);
  return newer;
}

/** A script that replaces an AppImage, which would unpack and start the application. */
export const imageOf = (installed: string) => `#!/bin/sh
export APPIMAGE="$(readlink -f "$0")"
exec '${installed}/morlavex' "$@"
`;

/** The stand-in for Electron's program, which starts the application beside it. */
const programText = ({ MORLAVEX_SANDBOX_BROWSER_SWITCHES }: NodeJS.ProcessEnv) => `#!/bin/sh
echo $$ > "$HOME/newest.pid"
export MORLAVEX_SANDBOX_DEBUG_PORT=0
export NODE_EXTRA_CA_CERTS='${LOOPBACK_KEY}'
export MORLAVEX_SANDBOX_BROWSER_SWITCHES='${MORLAVEX_SANDBOX_BROWSER_SWITCHES}'
here=$(dirname "$(readlink -f "$0")")
exec '${process.execPath}' --import '${register}' "$here/resources/app/dist/shell/main.cjs" "$@"
`;
