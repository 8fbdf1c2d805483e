import { afterEach, expect, test, vi } from 'vitest';
import {
  DEFAULT_APPEARANCE_SETTINGS,
  normalizeAppearanceSettings,
  readAppearanceSettings,
  saveAppearanceSettings,
} from './appearance.ts';

afterEach(() => vi.unstubAllGlobals());

// A value that is not allowed falls back by itself, without spoiling its neighbours. In the second
// row `'yes'` is not `true`, so the connections stay hidden, as by default.
test.each([
  [{ theme: 'pink', showConnectorsOnHover: true }, { hideConnectorsOnHover: false }],
  [{ showConnectionsForInactiveNodes: 'yes' }, {}],
  [{ hideConnectorsOnHover: false, blurIntensity: 'strong' }, { blurIntensity: 'strong' }],
  [null, {}],
  ['dark', {}],
])('%o reads as the defaults but for %o', (stored, different) => {
  expect(normalizeAppearanceSettings(stored)).toEqual({
    ...DEFAULT_APPEARANCE_SETTINGS,
    ...different,
  });
});

test('what is saved is stored the other way round, told to the page and read back', () => {
  const stored = new Map<string, string>();
  const told = vi.fn();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  vi.stubGlobal('window', { dispatchEvent: told });
  const settings = { ...DEFAULT_APPEARANCE_SETTINGS, hideConnectorsOnHover: false };
  saveAppearanceSettings(settings);
  // The text is compared as a whole, so the order of the keys counts too. `hideConnectorsOnHover:
  // false` appears as `showConnectorsOnHover: true`.
  expect(stored.get('morlavex-appearance-settings')).toBe(
    '{"theme":"dark","blurIntensity":"medium","backgroundSpacing":"small","connectorStyle":"bezier","generationLoaderStyle":"pulse-beam","showConnectorsOnHover":true,"showConnectionsForInactiveNodes":false}',
  );
  expect(told.mock.lastCall?.[0]).toMatchObject({
    type: 'appearance-settings-changed',
    detail: settings,
  });
  expect(readAppearanceSettings()).toEqual(settings);

  // Text that is not JSON has to give the defaults instead of an exception.
  stored.set('morlavex-appearance-settings', '{broken');
  expect(readAppearanceSettings()).toEqual(DEFAULT_APPEARANCE_SETTINGS);
});
