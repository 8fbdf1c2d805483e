import { createHash } from 'node:crypto';
import { globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { InlineConfig, Plugin } from 'vite';
import { writeLicences } from './write-licences.ts';

const root = join(import.meta.dirname, '..');
const stampFile = join(root, 'dist/.built');

const ownCode: InlineConfig = { root, configFile: false, logLevel: 'warn', publicDir: false };

/** The page must be built first, as this empties the folder. */
const page: InlineConfig = { root, logLevel: 'warn', build: { emptyOutDir: true } };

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

/** The shell for Electron, which can't run TypeScript: one file with the packages it uses. */
const shellProgram: InlineConfig = {
  ...ownCode,
  plugins: [writeLicences('shell/licences.txt')],
  build: {
    emptyOutDir: false,
    minify: false,
    ssr: 'shell/main.ts',
    rolldownOptions: {
      external: ['electron'],
      output: { format: 'cjs', entryFileNames: 'shell/main.cjs', codeSplitting: false },
    },
  },
  ssr: { noExternal: true },
};

/**
 * Builds the programs that other programs start by their file, such as the one that reads documents,
 * and lets their starters find them: all built files lie in one folder.
 */
const startedPrograms: Plugin = {
  name: 'started-programs',
  enforce: 'pre',
  transform(code, id) {
    return code.replace(/new URL\('([^']+)\.ts', import\.meta\.url\)/g, (_, path: string) => {
      const fileName = `${basename(path)}.js`;
      this.emitFile({ type: 'chunk', id: join(dirname(id), `${path}.ts`), fileName });
      return `new URL('./${fileName}', import.meta.url)`;
    });
  },
};

/** The backend and the message process of an installed application. */
const serverPrograms: InlineConfig = {
  ...ownCode,
  plugins: [startedPrograms, writeLicences('licences.txt')],
  build: {
    emptyOutDir: true,
    minify: false,
    ssr: true,
    rolldownOptions: {
      input: { index: 'server/index.ts', messages: 'server/ipc/index.ts' },
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
  // The image library is native code, which can't be built in.
  ssr: { noExternal: true, external: ['sharp'] },
};

/** Builds only the shell for Electron. */
export const buildShell = () => buildInto('dist', [shellProgram]);

/** Builds all programs of an installed application into a folder, whatever was built before. */
export async function buildForInstallation(folder: string) {
  await buildInto(join(folder, 'dist'), [page, bridgeScript, extensionClient, shellProgram]);
  await buildInto(join(folder, 'server'), [serverPrograms]);
}

async function buildInto(outDir: string, programs: InlineConfig[]) {
  // Loaded only here, since loading Vite would slow every start down.
  const { build } = await import('vite');
  const { NODE_ENV } = process.env;
  for (const program of programs) await build({ ...program, build: { ...program.build, outDir } });
  // Vite sets NODE_ENV to "production", which would make the application believe that it is an
  // installed one.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = NODE_ENV;
}

if (import.meta.main) await buildAll({ electron: process.argv.includes('--electron') });

/** Builds unless `dist` was already built from the present sources. */
export async function buildWhenChanged({ electron = false } = {}) {
  if (fingerprint({ electron }) !== lastBuilt()) await buildAll({ electron });
}

async function buildAll({ electron }: { electron: boolean }) {
  const built = fingerprint({ electron });
  rmSync(stampFile, { force: true });
  const programs = [page, bridgeScript, extensionClient];
  await buildInto('dist', electron ? [...programs, shellProgram] : programs);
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
