import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Configuration } from 'electron-builder';
import { buildForInstallation } from './build.ts';
import { publicSettings } from './public-settings.ts';

const root = join(import.meta.dirname, '..');

/** The permissions of the signed application on macOS, such as using the microphone. */
const entitlements = join(root, 'shell/assets/entitlements.mac.plist');

interface Package {
  output: string;
  /** The folder of Electron's program for this system. */
  electronDist: string;
  /** Creates only the folder with the application, without installers. */
  isFolderOnly?: boolean;
  /** Replaces default settings, for tests with another program than Electron's. */
  config?: Configuration;
}

/** Builds the application and packs it with the public settings of the environment. */
export async function packageApplication({ output, electronDist, isFolderOnly, config }: Package) {
  const { env } = process;
  const parts = join(output, 'parts');
  rmSync(parts, { recursive: true, force: true });
  mkdirSync(parts, { recursive: true });
  writeFileSync(join(parts, '.env.production'), publicSettings(env));
  await buildForInstallation(parts);
  const { build } = await import('electron-builder');
  const scheme = env.APP_DESKTOP_DEEP_LINK_SCHEME || 'morlavex';
  const url = env.APP_UPDATE_BASE_URL;
  await build({
    projectDir: root,
    dir: isFolderOnly,
    publish: 'never',
    config: {
      appId: 'com.velmordane.morlavex',
      productName: 'Morlavex',
      directories: { output, buildResources: 'shell/assets' },
      electronDist,
      // Node, FFmpeg and outside agents read these files, but can't read Electron's archives.
      asar: false,
      npmRebuild: false,
      files: [
        'resources/**',
        'shell/assets/icon*',
        'src/agent-skills/*/**',
        '!src/agent-skills/notes/**',
        '!**/*.test.ts',
        { from: parts, to: '.' },
        // The licences of the libraries inside the image library.
        { from: 'node_modules/@img', to: 'node_modules/@img', filter: ['*/README.md'] },
      ],
      extraResources: companions(electronDist),
      protocols: { name: 'Morlavex', schemes: [scheme] },
      publish: url ? { provider: 'generic', url, useMultipleRangeRequest: false } : null,
      extraMetadata: {
        homepage: env.APP_WEBSITE_BASE_URL || 'https://morlavex.example',
        // Linux uses this name to open our links with the application.
        desktopName: 'morlavex.desktop',
      },
      electronFuses: {
        runAsNode: true,
        enableNodeOptionsEnvironmentVariable: false,
        enableNodeCliInspectArguments: false,
        onlyLoadAppFromAsar: false,
      },
      linux: {
        target: ['AppImage', 'deb'],
        icon: 'icon.png',
        category: 'AudioVideo',
        maintainer: 'Velmordane',
        syncDesktopName: true,
      },
      // Without a version, so that an update keeps the file's name and people's shortcuts to it.
      appImage: { artifactName: `Morlavex-${process.arch}.AppImage` },
      deb: { recommends: ['ffmpeg', 'yt-dlp'] },
      // The default version needs a library that newer systems don't have.
      toolsets: { appimage: '1.0.3' },
      mac: {
        target: ['dmg', 'zip'],
        icon: 'icon-mac.png',
        category: 'public.app-category.video',
        entitlements,
        entitlementsInherit: entitlements,
        extendInfo: { NSMicrophoneUsageDescription: 'Morlavex writes down what you dictate.' },
      },
      win: { target: ['nsis'], icon: 'icon.ico' },
      ...config,
    },
  });
}

/** The additional files in the application's folder. */
function companions(electronDist: string) {
  // On Linux the image library crashes within Electron, so the servers need their own Node.
  if (process.platform === 'linux') return [{ from: process.execPath, to: 'node' }];
  // On Windows, Electron's licences are included already.
  if (process.platform !== 'darwin') return [];
  return [{ from: electronDist, to: 'licences', filter: ['LICENSE*'] }];
}
