import { join } from 'node:path';

/** Holds the backend's program folder, the environment files and the built page. */
export const APPLICATION_FOLDER = join(import.meta.dirname, '..');
