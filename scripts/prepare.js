// Plain JavaScript, since it runs with the Node of the machine, and installs the packages that
// include Node 24.
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
} from 'node:fs';
import * as nodeModule from 'node:module';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { run } from './run.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));

/**
 * Runs one of our TypeScript programs with Node 24 and exits with its exit code.
 *
 * @param {string} program
 */
export async function runWithNode24(program) {
  const version = Number.parseInt(process.versions.node, 10);
  if (version < 20) {
    stop(`Morlavex needs Node 20 or newer; this is ${process.version}. See https://nodejs.org`);
  }
  if (process.platform !== 'win32') provideHome();
  const user = process.getuid?.();
  if (user && hasFilesOfRoot(root, user)) {
    stop(
      `Morlavex was once started with sudo, so some of its files belong to root. This gives them back: sudo chown -R ${user} '${root}'`,
    );
  }
  if (!packagesAreInstalled()) await installPackages();

  const windows = process.platform === 'win32';
  const bundled = join(root, 'node_modules/node/bin', windows ? 'node.exe' : 'node');
  if (!existsSync(bundled) && version < 24) {
    // Where npm is set to ignore the scripts of packages, this one came without its program.
    const code = await npm('rebuild', 'node', '--ignore-scripts=false');
    if (code !== 0) stop('Node 24 could not be installed: see what npm says above.');
  }
  const node = existsSync(bundled) ? realpathSync(bundled) : process.execPath;
  process.chdir(root);
  process.env.PATH = dirname(node) + delimiter + process.env.PATH;
  // Caches the compiled code, which makes later starts faster.
  process.env.NODE_COMPILE_CACHE = join(root, 'node_modules/.cache/node');
  const path = join(root, program);
  if (node === process.execPath) {
    // The right Node is running already, so no second process is needed.
    nodeModule.enableCompileCache?.(process.env.NODE_COMPILE_CACHE);
    await import(pathToFileURL(path).href);
  } else process.exitCode = await run(node, [path, ...process.argv.slice(2)]);
}

/**
 * Gives accounts without a home folder, as build servers have them, one in the project. npm and the
 * application write there.
 */
function provideHome() {
  try {
    accessSync(homedir(), constants.W_OK);
  } catch {
    const home = join(root, '.sandbox/home');
    mkdirSync(home, { recursive: true });
    Object.assign(process.env, { HOME: home, npm_config_cache: join(home, '.npm') });
  }
}

/** The folders that the application writes, besides the packages. */
const WRITTEN = ['.sandbox', 'config', 'dist', 'library', 'node_modules/.cache'];

/**
 * Whether a project of this user contains files of root, which it then can't change.
 *
 * @param {string} project
 * @param {number} user
 */
export function hasFilesOfRoot(project, user) {
  const ownerOf = (/** @type {string} */ path) => lstatSync(path, { throwIfNoEntry: false })?.uid;
  if (ownerOf(project) !== user) return false;
  return [...WRITTEN, 'node_modules'].some((name) => {
    const folder = join(project, name);
    if (ownerOf(folder) === 0) return true;
    const files = WRITTEN.includes(name) && existsSync(folder) ? readdirSync(folder) : [];
    return files.some((file) => ownerOf(join(folder, file)) === 0);
  });
}

function packagesAreInstalled() {
  const installed = packagesIn('node_modules/.package-lock.json');
  return Object.entries(packagesIn('package-lock.json')).every(
    ([path, entry]) => !path || entry.optional || installed[path]?.version === entry.version,
  );
}

/**
 * @param {string} file
 * @returns {Record<string, { version: string, optional?: boolean }>}
 */
function packagesIn(file) {
  const path = join(root, file);
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : {};
}

async function installPackages() {
  console.log('Installing packages (only the first time and after changes)…');
  const code = await npm('ci', '--no-fund', '--no-audit');
  if (code !== 0) stop('The packages could not be installed: see what npm says above.');
}

/** @param {string[]} command */
function npm(...command) {
  const options = [...command, '--loglevel=error'];
  const program = process.env.npm_execpath;
  return program
    ? run(process.execPath, [program, ...options], { cwd: root })
    : run('npm', options, { cwd: root, shell: true });
}

/** @param {string} message */
function stop(message) {
  console.error(message);
  process.exit(1);
}
