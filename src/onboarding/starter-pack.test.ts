/*
 * Checks the reward with a map in place of the browser's storage and a recorded shell call in
 * place of the backend.
 */
import { expect, test, vi } from 'vitest';

const storage = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => storage.get(key) ?? null,
  setItem: (key: string, value: string) => storage.set(key, value),
});
const callShell = vi.fn(async (name: string): Promise<unknown> => {
  return name === 'list-blueprints' ? [] : undefined;
});
vi.mock('../backend/shell.ts', () => ({ callShell }));
vi.mock('../workflow/blueprints.ts', () => ({ fetchBlueprints: async () => {} }));
vi.mock('./samples.ts', () => ({ copySampleToLibrary: async () => '/library/images/a.png' }));

test('each account is given the reward once, also after deleting it', async () => {
  const givenTo = async (accountId: string) => {
    // A fresh module has forgotten whom it handled, and the stubbed list is empty as after a
    // deletion, so only the mark in storage can hold the reward back the second time.
    vi.resetModules();
    callShell.mockClear();
    const { seedStarterPackBlueprint } = await import('./starter-pack.ts');
    await seedStarterPackBlueprint(accountId);
    return callShell.mock.calls.some(([name]) => name === 'create-blueprint');
  };
  expect(await givenTo('ada')).toBe(true);
  expect(await givenTo('ada')).toBe(false);
  expect(await givenTo('bob')).toBe(true);
});
