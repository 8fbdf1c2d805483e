import { spawn } from 'node:child_process';
import { join } from 'node:path';

interface Surroundings {
  isPackaged: boolean;
  applicationFolder: string;
  resourcesFolder: string;
  userDataFolder: string;
  libraryDir: string;
  capabilityToken: string;
  windowToken: string;
}

/**
 * Starts the backend. Installed, the shell's own program runs the bundled backend as a plain script;
 * in development the Node on the path runs it from source.
 */
export function spawnBackend(surroundings: Surroundings) {
  const { isPackaged, applicationFolder, resourcesFolder } = surroundings;
  const program = isPackaged ? process.execPath : process.env.MORLAVEX_BACKEND_RUNTIME || 'node';
  const script = join(applicationFolder, 'server', isPackaged ? 'index.js' : 'index.ts');
  return spawn(program, [script], {
    cwd: isPackaged ? resourcesFolder : applicationFolder,
    env: { ...process.env, ...backendEnvironment(surroundings) },
    // The backend ends when its standard input closes: it never outlives the shell.
    stdio: 'pipe',
    // In a group of its own: Ctrl+C in a terminal must end the windows first.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
}

export function backendEnvironment(
  { isPackaged, userDataFolder, libraryDir, capabilityToken, windowToken }: Surroundings,
  own: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  return {
    APP_ENV: isPackaged ? 'production' : own.APP_ENV || 'local',
    NODE_ENV: isPackaged ? 'production' : own.NODE_ENV || 'development',
    PORT: '0',
    LIBRARY_DIR: libraryDir,
    MORLAVEX_CONFIG_DIR: join(userDataFolder, 'config'),
    MORLAVEX_BACKEND_CAPABILITY_TOKEN: capabilityToken,
    MORLAVEX_BACKEND_WINDOW_TOKEN: windowToken,
    ...(isPackaged && { ELECTRON_RUN_AS_NODE: '1' }),
  };
}
