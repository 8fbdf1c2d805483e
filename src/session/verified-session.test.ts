/*
 * Checks when a stored session may be used again, and separately whether reading it deletes it.
 * The two differ: a record that names a user but fails a check is removed, while one without a
 * usable user id is ignored and left in place.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeBrowser } from './fakes.ts';
import { readVerifiedSession, VERIFIED_SESSION_KEY } from './verified-session.ts';

let stored: Map<string, string>;
beforeEach(() => {
  stored = fakeBrowser();
});
afterEach(() => void vi.unstubAllGlobals());

const DAY = 24 * 60 * 60 * 1000;
/**
 * Valid by default, one day short of the 30-day limit, so each case breaks just the field that it
 * overrides.
 */
const record = (change: object = {}) => ({
  uid: 'mira',
  verifiedAt: Date.now() - 29 * DAY,
  session: { user: { firebaseUid: 'mira' } },
  ...change,
});

test.each([
  { name: '29 days old', stored: record(), holds: true, stays: true },
  { name: '30 days old', stored: record({ verifiedAt: Date.now() - 30 * DAY }), stays: false },
  { name: 'from the future', stored: record({ verifiedAt: Date.now() + DAY }), stays: false },
  { name: 'without a time', stored: record({ verifiedAt: 'soon' }), stays: false },
  {
    name: 'of two users',
    stored: record({ session: { user: { firebaseUid: 'noor' } } }),
    stays: false,
  },
  { name: 'without a session', stored: record({ session: null }), stays: false },
  { name: 'of nobody', stored: record({ uid: '' }), stays: true },
  { name: 'not an object', stored: 'nonsense', stays: true },
])('a record $name', ({ stored: value, holds = false, stays }) => {
  stored.set(VERIFIED_SESSION_KEY, JSON.stringify(value));
  expect(readVerifiedSession() !== undefined).toBe(holds);
  expect(stored.has(VERIFIED_SESSION_KEY)).toBe(stays);
});

test('a record of somebody else is removed', () => {
  // The record itself is valid for mira, so only the id passed in causes the removal.
  stored.set(VERIFIED_SESSION_KEY, JSON.stringify(record()));
  expect(readVerifiedSession('noor')).toBeUndefined();
  expect(stored.has(VERIFIED_SESSION_KEY)).toBe(false);
});
