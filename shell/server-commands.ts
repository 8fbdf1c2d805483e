import { type SpawnOptions, spawn } from 'node:child_process';
import { dirname, join } from 'node:path';

interface Place {
  isPackaged: boolean;
  applicationFolder: string;
  userDataFolder: string;
  libraryDir: string;
}

interface BackendPlace extends Place {
  capabilityToken: string;
  windowToken: string;
}

/**
 * Starts the backend. It prints the address where it listens, and ends when its standard input
 * closes.
 */
export const spawnBackend = (place: BackendPlace) =>
  spawnServer(place, 'index', [], {
    stdio: ['pipe', 'pipe', 'pipe', 'ipc'],
    env: backendEnvironment(place),
  });

/** Starts the process that answers the page's requests. It ends when its fourth pipe closes. */
export const spawnMessageProcess = (place: Place) =>
  spawnServer(
    place,
    place.isPackaged ? 'messages' : 'ipc/index',
    [place.libraryDir, place.userDataFolder],
    {
      stdio: ['ignore', 'inherit', 'pipe', 'overlapped', 'ipc'],
      env: commonEnvironment(place),
    },
  );

/**
 * Runs a program of `server/` in a Node process: from source with the Node on the path, or, when
 * installed, as JavaScript with the Node that comes along.
 */
function spawnServer(
  { isPackaged, applicationFolder }: Place,
  script: string,
  args: string[],
  { env, ...options }: SpawnOptions,
) {
  const resources = dirname(applicationFolder);
  const program = isPackaged
    ? installedNode(resources)
    : process.env.MORLAVEX_BACKEND_RUNTIME || 'node';
  const file = join(applicationFolder, 'server', `${script}.${isPackaged ? 'js' : 'ts'}`);
  return spawn(program, [file, ...args], {
    ...options,
    cwd: isPackaged ? resources : applicationFolder,
    env: { ...process.env, ...env, ...(isPackaged && { ELECTRON_RUN_AS_NODE: '1' }) },
    // Not in the terminal's process group: Ctrl+C would end the servers before the windows.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
}

/**
 * Electron's own program can run as Node. Not on Linux, where the image library crashes in it, so
 * that a Node of its own is packed there.
 */
const installedNode = (resources: string) =>
  process.platform === 'linux' ? join(resources, 'node') : process.execPath;

const commonEnvironment = ({ isPackaged, libraryDir }: Place): NodeJS.ProcessEnv => ({
  APP_ENV: isPackaged ? 'production' : process.env.APP_ENV || 'local',
  NODE_ENV: isPackaged ? 'production' : process.env.NODE_ENV || 'development',
  LIBRARY_DIR: libraryDir,
});

const backendEnvironment = (place: BackendPlace): NodeJS.ProcessEnv => ({
  ...commonEnvironment(place),
  PORT: '0',
  MORLAVEX_CONFIG_DIR: join(place.userDataFolder, 'config'),
  MORLAVEX_BACKEND_CAPABILITY_TOKEN: place.capabilityToken,
  MORLAVEX_BACKEND_WINDOW_TOKEN: place.windowToken,
});
