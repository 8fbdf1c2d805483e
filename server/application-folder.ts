import { join } from 'node:path';

/** Holds the backend's program folder, the environment files and the built page. */
export const APPLICATION_FOLDER = join(import.meta.dirname, '..');

/** Where keys and sign-ins are kept. Asked for when needed, since an environment file may name it. */
export const configFolder = () =>
  process.env.MORLAVEX_CONFIG_DIR || join(APPLICATION_FOLDER, 'config');
