import type { Request, Response } from 'express';
import type { AgentRunEvent } from '../../shared/agent/run.ts';
import { textOf } from '../../shared/fields.ts';
import type { AgentEventBus } from '../new-agent/event-bus.ts';
import type { AgentRunRecord } from '../new-agent/store/run-record.ts';

/**
 * Sends what happens in a run, beginning after the last event that the listener has. Only the listener
 * ends the stream. Whatever one can't take yet stays in the run's own log, so a slow one costs nothing.
 */
export function streamRunEvents(
  request: Request,
  response: Response,
  {
    run,
    bus,
    onSent,
  }: { run: AgentRunRecord; bus: AgentEventBus; onSent(event: AgentRunEvent): void },
) {
  const { events } = run;
  const lastSeen = request.get('last-event-id') || textOf(request.query.afterEventId);
  let next = events.findIndex(({ eventId }) => eventId === lastSeen) + 1;
  let isFull = false;

  function send() {
    while (!isFull && next < events.length) {
      const event = events[next++]!;
      isFull = !response.write(frameOf(event));
      onSent(event);
    }
  }

  // A run may wait for its person for hours, and the server closes quiet connections.
  response.setTimeout(0);
  response.set({
    'Content-Type': 'text/event-stream',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
  });
  response.flushHeaders();
  response.on('drain', () => {
    isFull = false;
    send();
  });
  response.on('close', bus.subscribeToRunEvents(run.runId, send));
  send();
}

const frameOf = (event: AgentRunEvent) =>
  `id: ${event.eventId}\nevent: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;
