import { chownSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { hasFilesOfRoot } from './prepare.js';

// Only root can give files to others.
test.runIf(process.getuid?.() === 0)(
  'who started Morlavex with sudo once learns how to get the files back',
  () => {
    const user = 4711;
    const project = temporaryFolder('project');
    expect(hasFilesOfRoot(project, user)).toBe(false);
    chownSync(project, user, user);
    const config = join(project, 'config');
    mkdirSync(config);
    chownSync(config, user, user);
    expect(hasFilesOfRoot(project, user)).toBe(false);
    writeFileSync(join(config, 'api-keys.json'), '{}');
    expect(hasFilesOfRoot(project, user)).toBe(true);
  },
);
