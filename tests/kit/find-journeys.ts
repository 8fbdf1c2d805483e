import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '../..');

/** The parts of the test kit that open a window, or start the application's processes. */
const STARTERS =
  /kit\/(?:(?:run-|install-)?application|examine-places|browser|open-canvas|\w+-page|shell)\.ts'/;

/** Finds the tests that keep several processors busy each, so that fewer of them run at a time. */
export const findJourneys = () =>
  globSync('tests/*.test.ts', { cwd: root }).filter((file) =>
    STARTERS.test(readFileSync(join(root, file), 'utf8')),
  );
