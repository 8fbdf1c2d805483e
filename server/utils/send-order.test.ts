import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { FormData } from 'undici';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fetchPatiently } from './patient-fetch.ts';

/** More than a connection holds on its way. */
const FILM = Buffer.alloc(32 * 1024 ** 2, 'film');

async function startService(answer: (asked: IncomingMessage, answer: ServerResponse) => void) {
  const service = createServer(answer).listen(0, '127.0.0.1');
  await once(service, 'listening');
  onTestFinished(() => {
    service.closeAllConnections();
    service.close();
  });
  return `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
}

function startUpload() {
  const cancelling = new AbortController();
  const upload = { cancelSignal: cancelling.signal, onSlow: vi.fn(), onSent: vi.fn() };
  return { upload, cancel: () => cancelling.abort() };
}

test('an order that is cancelled during its upload never arrives', async () => {
  const asked = Promise.withResolvers<IncomingMessage>();
  const url = await startService((request) => asked.resolve(request));
  const { upload, cancel } = startUpload();
  const order = fetchPatiently(url, { method: 'POST', body: FILM, upload });
  const request = await asked.promise;
  await vi.waitFor(() => expect(upload.onSlow).toHaveBeenCalled(), 5000);
  cancel();
  await expect(order).rejects.toThrow('Generation cancelled');
  await expect(buffer(request)).rejects.toThrow('aborted');
  expect(upload.onSent).not.toHaveBeenCalled();
});

test('an order that has arrived whole is answered, though it was cancelled', async () => {
  const { upload, cancel } = startUpload();
  let received: { type?: string; length?: string; bytes: number };
  const url = await startService(async ({ headers }, answer) => {
    const { req } = answer;
    const { length } = await buffer(req);
    received = { type: headers['content-type'], length: headers['content-length'], bytes: length };
    cancel();
    answer.end('made');
  });
  const body = new FormData();
  body.append('image', new Blob([FILM]), 'film.mp4');
  const response = await fetchPatiently(url, { method: 'POST', body, upload });
  expect(await response.text()).toBe('made');
  expect(received!.type).toMatch(/^multipart\/form-data; boundary=/);
  expect(received!.bytes).toBeGreaterThan(FILM.length);
  expect(received!.length).toBe(`${received!.bytes}`);
});
