import { createHash } from 'node:crypto';
import { globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { InlineConfig } from 'vite';
import { writeLicences } from './write-licences.ts';

const root = join(import.meta.dirname, '..');
const stampFile = join(root, 'dist/.built');

const ownCode: InlineConfig = { root, configFile: false, logLevel: 'warn', publicDir: false };

/** The window's preload script, which must be one CommonJS file. */
const bridgeScript: InlineConfig = {
  ...ownCode,
  build: {
    emptyOutDir: false,
    minify: false,
    lib: { entry: 'shell/preload.ts', formats: ['cjs'], fileName: () => 'preload.cjs' },
    rolldownOptions: { external: ['electron'] },
  },
};

/** The MCP client for the Pi extension, with its packages included, since Pi doesn't have them. */
const extensionClient: InlineConfig = {
  ...ownCode,
  plugins: [writeLicences('pi-mcp-client.LICENSE.txt')],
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

/**
 * The shell for Electron, which can't run TypeScript: one file that still uses the installed
 * packages.
 */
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

/** Builds only the shell for Electron. */
export async function buildShell() {
  const { build } = await import('vite');
  await build(shellProgram);
}

if (import.meta.main) await buildAll({ electron: process.argv.includes('--electron') });

/** Builds unless `dist` was already built from the present sources. */
export async function buildWhenChanged({ electron = false } = {}) {
  if (fingerprint({ electron }) !== lastBuilt()) await buildAll({ electron });
}

async function buildAll({ electron }: { electron: boolean }) {
  const built = fingerprint({ electron });
  const { NODE_ENV } = process.env;
  rmSync(stampFile, { force: true });
  // Loaded only here, since loading Vite would slow every start down.
  const { build } = await import('vite');
  // The page must be built first, as this empties `dist`.
  await build({ root, logLevel: 'warn' });
  await build(bridgeScript);
  await build(extensionClient);
  if (electron) await buildShell();
  // Vite sets NODE_ENV to "production", which would make the application believe that it is an
  // installed one.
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
