/*
 * Runs streamRunEvents on a real server with a raw socket that does not read at first. The test
 * publishes far more than the connection takes in, checks that little is buffered, then lets the
 * socket read and expects each event once and in order. At the end the socket closes, and a
 * further event must not be sent.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { connect } from 'node:net';
import express, { type Response } from 'express';
import { expect, onTestFinished, test } from 'vitest';
import { pause } from '../../shared/pause.ts';
import { createAgentEventBus } from '../new-agent/event-bus.ts';
import { createRunStore } from '../new-agent/store/run-store.ts';
import { newRun } from '../new-agent/store/testing.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { streamRunEvents } from './run-event-stream.ts';

const EVENTS = 300;
/**
 * 100,000 characters, so the 300 events come to about 30 million, enough to fill the socket
 * buffers and make write report a full response.
 */
const delta = 'rain '.repeat(20_000);

test('a listener that reads slowly costs no memory and misses nothing, and one that leaves is forgotten', async () => {
  const bus = createAgentEventBus();
  const runs = createRunStore({ folder: temporaryFolder('morlavex-stream'), bus });
  const run = runs.createRunRecord(newRun());
  const open = Promise.withResolvers<Response>();
  const sent: string[] = [];
  const app = express().get('/', (request, response) => {
    const onSent = ({ eventId }: { eventId: string }) => void sent.push(eventId);
    streamRunEvents(request, response, { run, bus, onSent });
    // Resolved after the stream has subscribed, so no event is published before there is a
    // listener for it.
    open.resolve(response);
  });
  const server = app.listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  server.setTimeout(1000);
  const { port } = server.address() as AddressInfo;
  const listener = connect(port, '127.0.0.1').pause();
  listener.write('GET / HTTP/1.1\r\nHost: localhost\r\n\r\n');
  const response = await open.promise;

  for (let number = 0; number < EVENTS; number++) {
    const eventId = String(number);
    // The event must be in the list before it is published, because the stream reads the list and
    // takes the publication only as a signal.
    run.events.push({ eventId, runId: run.runId, createdAt: '', type: 'assistant_delta', delta });
    bus.publishRunEvent(run.runId, run.events.at(-1)!);
  }
  expect(response.writableLength).toBeLessThan(2 * delta.length);
  expect(sent.length).toBeLessThan(EVENTS / 2);
  // Longer than the server's time limit for idle connections.
  await pause(1500);
  listener.resume();
  await expect.poll(() => sent).toEqual(run.events.map(({ eventId }) => eventId));

  // Awaited from before the socket is destroyed, so the close cannot be missed. The stream's own
  // close handler was added earlier and therefore runs first.
  const gone = once(response, 'close');
  listener.destroy();
  await gone;
  runs.appendRunEvent(run, { type: 'run_cancelled' });
  expect(sent).toHaveLength(EVENTS);
});
