/*
 * Checks that the sample files named by the quickstart tutorial exist among the page's public
 * files, and that its fixture agrees with the code.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { QUICKSTART_TUTORIAL, TUTORIAL_EXAMPLE_PROMPTS } from '../src/onboarding/quickstart.ts';

const inPage = (path: string) => join(import.meta.dirname, '../src/public', path);
const { assets, id, version, rewardId } = QUICKSTART_TUTORIAL;

test('the page brings along every sample of the tutorial, and describes the same lesson', () => {
  // Compares the list of missing paths with an empty one, so a failure names them.
  expect(Object.values(assets).filter((path) => !existsSync(inPage(path)))).toEqual([]);
  const { orbit, ...prompts } = TUTORIAL_EXAMPLE_PROMPTS;
  expect(prompts.morly).toContain(orbit);
  expect(JSON.parse(readFileSync(inPage(assets.fixture), 'utf8'))).toMatchObject({
    tutorialId: id,
    tutorialVersion: version,
    prompts,
    reward: { id: rewardId },
  });
});
