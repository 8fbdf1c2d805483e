import { createHash } from 'node:crypto';
import { globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { InlineConfig } from 'vite';
import { tellLicences } from './tell-licences.ts';

const root = join(import.meta.dirname, '..');
const stampFile = join(root, 'dist/.built');

const ownCode: InlineConfig = { root, configFile: false, logLevel: 'warn', publicDir: false };

/** The window's bridge script runs without modules: one CommonJS file. */
const bridgeScript: InlineConfig = {
  ...ownCode,
  build: {
    emptyOutDir: false,
    minify: false,
    lib: { entry: 'shell/preload.ts', formats: ['cjs'], fileName: () => 'preload.cjs' },
    rolldownOptions: { external: ['electron'] },
  },
};

/** What an extension of ours uses in another program, which has none of our packages. */
const extensionClient: InlineConfig = {
  ...ownCode,
  plugins: [tellLicences('pi-mcp-client.LICENSE.txt')],
  build: {
    emptyOutDir: false,
    minify: true,
    ssr: 'resources/pi-extension/mcp-client.ts',
    rolldownOptions: {
      output: { format: 'cjs', entryFileNames: 'pi-mcp-client.cjs', codeSplitting: false },
    },
  },
  ssr: { noExternal: true },
};

/** Electron can't read our sources: it gets the shell as one file beside its installed packages. */
const shellProgram: InlineConfig = {
  ...ownCode,
  build: {
    emptyOutDir: false,
    minify: false,
    outDir: 'dist/shell',
    ssr: 'shell/main.ts',
    rolldownOptions: {
      external: ['electron', 'electron-updater'],
      output: { format: 'cjs', entryFileNames: 'main.cjs', codeSplitting: false },
    },
  },
};

/** The shell alone, as Electron gets it. */
export async function buildShell() {
  const { build } = await import('vite');
  await build(shellProgram);
}

if (import.meta.main) await buildAll({ electron: process.argv.includes('--electron') });

/** Builds unless `dist` already holds what the sources say. */
export async function buildWhenChanged({ electron = false } = {}) {
  if (fingerprint({ electron }) !== lastBuilt()) await buildAll({ electron });
}

async function buildAll({ electron }: { electron: boolean }) {
  const built = fingerprint({ electron });
  const { NODE_ENV } = process.env;
  rmSync(stampFile, { force: true });
  // Only a build pays for loading its tools, not every start.
  const { build } = await import('vite');
  // The page first: it empties `dist`.
  await build({ root, logLevel: 'warn' });
  await build(bridgeScript);
  await build(extensionClient);
  if (electron) await buildShell();
  // The tools leave "production" behind, and what is started next would take itself for installed.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = NODE_ENV;
  writeFileSync(stampFile, built);
}

function fingerprint({ electron }: { electron: boolean }) {
  const sources = [
    '{src,shared}/**/*.*',
    'shell/{preload,page-settings-argument}.ts',
    'resources/pi-extension/mcp-client.ts',
    'scripts/build.ts',
  ];
  if (electron) sources.push('{shell,server}/**/*.*');
  const settings = ['index.html', 'vite.config.ts', 'package-lock.json', '.env*'];
  const hash = createHash('sha256');
  const files = globSync([...sources, ...settings], { cwd: root });
  for (const file of files.filter((name) => !name.includes('.test.')).sort()) {
    const { mtimeMs, size } = statSync(join(root, file));
    hash.update(`${file} ${mtimeMs} ${size}\n`);
  }
  return hash.digest('hex');
}

function lastBuilt() {
  try {
    return readFileSync(stampFile, 'utf8');
  } catch {
    return undefined;
  }
}
