/*
 * Checks how link requests behave in a browser, a case chosen by stubbing a `window` without the
 * `morlavex` bridge. They then go through a stubbed `fetch`, whose status, body and moment of
 * answering the tests control.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cancelLinkImport, fetchLinkPreview, importLinkMedia } from './links.ts';

afterEach(() => vi.unstubAllGlobals());

const answer = (status: number, body: string) => {
  const fetch = vi.fn(async () => new Response(body, { status }));
  vi.stubGlobal('window', {});
  vi.stubGlobal('fetch', fetch);
  return fetch;
};

test('a browser asks the backend that serves the page', async () => {
  const fetch = answer(200, '{"title":"Boats"}');
  expect(await fetchLinkPreview('https://a.org')).toEqual({ title: 'Boats' });
  expect(fetch).toHaveBeenCalledWith(
    '/api/links/preview',
    expect.objectContaining({ method: 'POST', body: '{"url":"https://a.org"}' }),
  );
});

// An error text in the body comes first. Without readable JSON, a 404 to an import asks for a
// restart, and another status such as 502 gives the general message.
test.each([
  [422, '{"error":"Log in first."}', 'Log in first.'],
  [404, '<html>', 'the local backend needs a restart'],
  [502, '<html>', 'Failed to download link'],
])('an answer %i with %s fails as “%s”', async (status, body, message) => {
  answer(status, body);
  await expect(importLinkMedia({ url: 'https://a.org', nodeId: 'a' })).rejects.toThrow(message);
  // The hint about the restart is given for imports only, so the message would differ here and
  // just the rejection is checked.
  await expect(cancelLinkImport('a')).rejects.toThrow();
});

test('many downloads leave a browser connections, and one that was cancelled meanwhile is not begun', async () => {
  const answers: ((answer: Response) => void)[] = [];
  const fetch = vi.fn((_path: string, _request: { body: string }) => {
    const { promise, resolve } = Promise.withResolvers<Response>();
    answers.push(resolve);
    return promise;
  });
  vi.stubGlobal('window', {});
  vi.stubGlobal('fetch', fetch);
  const ids = ['a', 'b', 'cancelled', 'd', 'e', 'f', 'g'];
  const imports = ids.map((nodeId) =>
    importLinkMedia({ url: 'https://a.org', nodeId }, () => nodeId !== 'cancelled'),
  );
  const ended = Promise.allSettled(imports);
  await vi.waitFor(() => expect(fetch).toHaveBeenCalled());
  expect(fetch.mock.calls.length).toBeLessThan(5);
  // Seven imports less the cancelled one make six requests. A waiting download calls `fetch` only
  // after an earlier one has been answered, so each answer is awaited by its index.
  for (let answered = 0; answered < 6; answered += 1) {
    await vi.waitFor(() => expect(answers[answered]).toBeDefined());
    answers[answered]?.(Response.json({ items: [] }));
  }
  const outcomes = (await ended).map(({ status }) => status);
  expect(ids.filter((_, index) => outcomes[index] === 'rejected')).toEqual(['cancelled']);
});
