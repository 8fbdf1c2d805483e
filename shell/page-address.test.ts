/*
 * Checks which addresses count as the page's own, for built pages and for a development server,
 * and from which frames a message is accepted.
 */
import { expect, test } from 'vitest';
import { createPageAddress } from './page-address.ts';

const built = createPageAddress('/opt/app folder');
/**
 * The small drive letter must still match the "C:" in the table.
 */
const onWindows = createPageAddress('/c:/Morlavex');
/**
 * With a development server the path doesn't matter, only the protocol and the host with its port,
 * so port 5174 is foreign.
 */
const developed = createPageAddress('/opt/app folder', 'http://localhost:5173/');

test.each([
  { page: built, address: 'file:///opt/app%20folder/dist/index.html#top', own: true },
  { page: built, address: 'file:///opt/app%20folder/dist/other.html', own: false },
  { page: built, address: 'file://server/opt/app%20folder/dist/index.html', own: false },
  { page: built, address: 'https://example.com/opt/app%20folder/dist/index.html', own: false },
  { page: built, address: 'not an address', own: false },
  { page: onWindows, address: 'file:///C:/Morlavex/dist/index.html', own: true },
  { page: developed, address: 'http://localhost:5173/?a=b', own: true },
  { page: developed, address: 'http://localhost:5174/', own: false },
])('$address belongs to $page.url: $own', ({ page, address, own }) => {
  expect(page.isOwn(address)).toBe(own);
});

test('only the page itself is heard, not a frame inside it', () => {
  const frame = { url: built.url, parent: null };
  const isHeard = (frameId: number, senderFrame: unknown) =>
    built.isSenderOf({ senderFrame, processId: 1, frameId } as never);
  expect(isHeard(1, frame)).toBe(true);
  expect(isHeard(2, { ...frame, parent: frame })).toBe(false);
  expect(isHeard(3, { ...frame, url: 'https://example.com/' })).toBe(false);
  // Without a frame, only what was heard before counts. This relies on the calls above: 1 was
  // accepted, 2 and 3 were refused, and 4 was never seen.
  const last = [1, 2, 3, 4].map((frameId) => isHeard(frameId, null));
  expect(last, 'when the frames are gone').toEqual([true, false, false, false]);
});
