/*
 * Tests how createAppLocals merges saved provider keys with those of the environment. `load`
 * writes api-keys.json into a temporary folder, captures the console and returns the settings
 * together with the environment object, which loading may change. The tests cover precedence,
 * names that must not be taken, and damaged files.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAppLocals } from './app-locals.ts';
import { temporaryFolder } from './testing/temporary-folder.ts';

let configDir: string;
beforeEach(() => {
  configDir = temporaryFolder('app-locals');
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Passes a plain object as the environment, so saved keys never reach the real process.env. What
 * was reported as an error is joined into one string.
 */
function load(savedKeys: string, environment: Record<string, string>) {
  writeFileSync(join(configDir, 'api-keys.json'), savedKeys);
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const appLocals = createAppLocals({ libraryDir: '/library', configDir }, environment);
  return { appLocals, environment, said: said.mock.calls.flat().join(' ') };
}

test('a saved key goes before the one of the environment, an empty one does not', () => {
  // An empty saved key leaves the environment's key in place, and OPENROUTER_KEY counts as a
  // second name for OPENROUTER_API_KEY.
  const { appLocals, environment } = load(
    JSON.stringify({ google: { GEMINI_API_KEY: 'saved' }, fal: { FAL_API_KEY: '' } }),
    { GEMINI_API_KEY: 'environment', FAL_API_KEY: 'environment', OPENROUTER_KEY: 'second name' },
  );
  expect(appLocals).toMatchObject({
    GEMINI_API_KEY: 'saved',
    FAL_API_KEY: 'environment',
    OPENROUTER_API_KEY: 'second name',
  });
  expect(environment.GEMINI_API_KEY).toBe('saved');
});

test('only the names of keys are taken', () => {
  // IMAGES_DIR is a real setting but no provider key, so a saved value must not move the folder.
  const { appLocals, environment } = load(
    JSON.stringify({ google: { PATH: '/evil', NODE_OPTIONS: '-r evil', IMAGES_DIR: '/evil' } }),
    { PATH: '/bin' },
  );
  expect(appLocals.IMAGES_DIR).toBe(join('/library', 'images'));
  expect(environment).toEqual({ PATH: '/bin' });
});

test('a damaged section costs no other its keys', () => {
  const { appLocals } = load('{"google": "secret", "fal": {"FAL_API_KEY": "saved"}}', {});
  expect(appLocals.FAL_API_KEY).toBe('saved');
});

// The first text is no valid JSON, the second is valid but has a string where a section belongs.
// Both must be reported without the secret, though messages of JSON.parse can quote their input.
test.each(['{"google": {"GEMINI_API_KEY": "secret" oops', '{"google": "secret"}'])(
  'a damaged file is reported without its content: %s',
  (savedKeys) => {
    const { appLocals, said } = load(savedKeys, { GEMINI_API_KEY: 'environment' });
    expect(appLocals.GEMINI_API_KEY).toBe('environment');
    expect(said).toMatch(/Failed to load config\/api-keys\.json: .+ is damaged/);
    expect(said).not.toContain('secret');
  },
);
