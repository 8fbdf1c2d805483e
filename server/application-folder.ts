import { join } from 'node:path';

/** The folder that contains the backend's programs, the environment files and the built page. */
export const APPLICATION_FOLDER = join(import.meta.dirname, '..');

/**
 * The folder for keys and sign-ins. A function, because an environment file that is loaded later
 * may set the variable.
 */
export const configFolder = () =>
  process.env.MORLAVEX_CONFIG_DIR || join(APPLICATION_FOLDER, 'config');
