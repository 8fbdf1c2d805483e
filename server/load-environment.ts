import { join } from 'node:path';
import { APPLICATION_FOLDER } from './application-folder.ts';
import { unlessMissing } from './utils/files.ts';

// Loads the environment file. Import this module first, since other modules read the environment
// while they load. Variables that are already set are not replaced.
const production = process.env.APP_ENV === 'production' || process.env.NODE_ENV === 'production';
const file = join(APPLICATION_FOLDER, production ? '.env.production' : '.env.local');
unlessMissing(() => process.loadEnvFile(file));

// The image library reads the environment in threads of its own. Where the C library doesn't lock
// it, a key that is saved at that moment would end the process. Changes stay in this copy.
if (process.platform !== 'win32') process.env = { ...process.env };
