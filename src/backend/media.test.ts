/*
 * Checks that films and pictures wait for separate slots, so slow films neither hold up a picture
 * nor take all connections. The fake request adds itself to `open` when it is sent, and stays
 * unanswered until the test calls its `onload`.
 */
import { expect, test, vi } from 'vitest';
import { uploadMedia } from './media.ts';

vi.mock('./shell.ts', () => ({ callShell: async () => ({ baseUrl: '', windowToken: '' }) }));

/** The uploads that the backend has not answered yet. */
const open: { address: string; onload(): void; status: number; responseText: string }[] = [];
vi.stubGlobal(
  'XMLHttpRequest',
  class {
    upload = {};
    address = '';
    status = 200;
    responseText = '{"url":"/library/a"}';
    onload() {}
    setRequestHeader() {}
    open(_method: string, address: string) {
      this.address = address;
    }
    send() {
      open.push(this);
    }
  },
);

test('while films are converted, a browser has connections left, and pictures are uploaded', async () => {
  const upload = (type: 'images' | 'videos') => uploadMedia(new Blob(), { type, prompt: '' });
  const films = Array.from({ length: 8 }, () => upload('videos'));
  const picture = upload('images');
  await vi.waitFor(() => expect(open.at(-1)?.address).toContain('/images/'));
  // A browser keeps six open.
  expect(open.length).toBeLessThan(5);
  // Eight films and one picture need nine answers. A waiting film is sent only once an earlier one
  // is answered, so each index is awaited first.
  for (let answered = 0; answered < 9; answered += 1) {
    await vi.waitFor(() => expect(open[answered]).toBeDefined());
    open[answered]?.onload();
  }
  expect(await Promise.all([picture, ...films])).toHaveLength(9);
});
