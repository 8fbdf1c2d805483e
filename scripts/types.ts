import { join } from 'node:path';
import { run } from './run.js';

const tsc = join(import.meta.dirname, '../node_modules/typescript/bin/tsc');

/** The page has a configuration of its own. */
for (const project of ['.', 'src']) {
  process.exitCode = (await run(process.execPath, [tsc, '-p', project])) || process.exitCode;
}
