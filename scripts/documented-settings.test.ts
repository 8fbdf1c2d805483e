import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '..');
const read = (file: string) => readFileSync(join(root, file), 'utf8');

/** Matches the places in the code where an environment variable is read. */
const READ =
  /(?:env|environment)\.((?:MORLAVEX|APP|YTDLP|POSTHOG|LITELLM|NEW_AGENT)_\w+)|'((?:MORLAVEX|KIE|OPENROUTER|RUNWARE)_\w+_(?:URL|MS))'/g;
/** The variables that only the application's own processes and its tests use. */
const OWN = /^MORLAVEX_(?:SANDBOX|TEST|MCP_(?:URL|TOKEN))/;

test('the README tells every setting that people can make', () => {
  // The README shortens some names to their ends, such as `_PROJECT_ID`.
  const told = read('README.md').replace(/`(_[A-Z_]+)`/g, '`APP_SIGN_IN$1`');
  const files = globSync('{server,shared,shell,src,scripts,resources}/**/*.ts', { cwd: root });
  const names = files
    .filter((file) => !/\.test\.ts$|testing/.test(file))
    .flatMap((file) => [...read(file).matchAll(READ)].map(([, name, quoted]) => name ?? quoted!));
  expect(names.length).toBeGreaterThan(50);
  const untold = names.filter((name) => !OWN.test(name) && !told.includes(`\`${name}\``));
  expect([...new Set(untold)]).toEqual([]);
});
