import { expect, test } from 'vitest';
import { createPageAddress } from './page-address.ts';

const built = createPageAddress('/opt/app folder');
const developed = createPageAddress('/opt/app folder', 'http://localhost:5173/');

test.each([
  { page: built, address: 'file:///opt/app%20folder/dist/index.html#top', own: true },
  { page: built, address: 'file:///opt/app%20folder/dist/other.html', own: false },
  { page: built, address: 'file://server/opt/app%20folder/dist/index.html', own: false },
  { page: built, address: 'https://example.com/opt/app%20folder/dist/index.html', own: false },
  { page: built, address: 'not an address', own: false },
  { page: developed, address: 'http://localhost:5173/?a=b', own: true },
  { page: developed, address: 'http://localhost:5174/', own: false },
])('$address belongs to $page.url: $own', ({ page, address, own }) => {
  expect(page.isOwn(address)).toBe(own);
});

test('only the page itself is heard, not a frame inside it', () => {
  const frame = { url: built.url, parent: null };
  const heard = (senderFrame: unknown) => built.isSenderOf({ senderFrame } as never);
  expect(heard(frame)).toBe(true);
  expect(heard({ ...frame, parent: frame })).toBe(false);
  expect(heard({ ...frame, url: 'https://example.com/' })).toBe(false);
  expect(heard(null)).toBe(false);
});
