import { defineConfig } from 'vitest/config';
import { findJourneys } from './tests/kit/find-journeys.ts';
import { LongestFirst } from './tests/kit/longest-first.ts';

const common = {
  // However busy the machine is.
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 30_000 } },
  // What a developer has set must not receive what tests do.
  env: { POSTHOG_API_KEY: '', POSTHOG_PROJECT_TOKEN: '' },
};
const journeys = findJourneys();
const execArgv = ['--import', './tests/kit/own-environment.ts'];

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    globalSetup: ['tests/kit/run-folder.ts', 'tests/kit/display.ts'],
    projects: [
      {
        test: {
          ...common,
          name: 'page',
          include: ['{shared,src}/**/*.test.{ts,tsx}'],
          // They start in half the time, but share the home folder of the process.
          pool: 'threads',
        },
      },
      {
        test: {
          ...common,
          name: 'programs',
          execArgv,
          include: ['{server,shell,sandbox,scripts,tests}/**/*.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', ...journeys],
        },
      },
      { test: { ...common, name: 'journeys', execArgv, include: journeys } },
    ],
  },
});
