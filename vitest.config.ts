import { defineConfig } from 'vitest/config';
import { LongestFirst } from './tests/kit/longest-first.ts';

export default defineConfig({
  test: {
    include: ['{server,shell,shared,src,sandbox,scripts,tests}/**/*.test.{ts,tsx}'],
    sequence: { sequencer: LongestFirst },
    globalSetup: ['tests/kit/run-folder.ts', 'tests/kit/display.ts'],
    // However busy the machine is.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 15_000 } },
    // What a developer has set must not receive what tests do.
    env: { POSTHOG_API_KEY: '', POSTHOG_PROJECT_TOKEN: '' },
  },
});
