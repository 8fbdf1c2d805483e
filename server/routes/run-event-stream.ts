import type { Request, Response } from 'express';
import type { AgentRunEvent } from '../../shared/agent/run.ts';
import { textOf } from '../../shared/fields.ts';
import type { AgentEventBus } from '../new-agent/event-bus.ts';
import type { AgentRunRecord } from '../new-agent/store/run-record.ts';

/**
 * Sends a run's events to a listener, starting after the last one that it has received. The stream
 * stays open until the listener closes it. A slow listener needs no buffer, since the events are
 * read from the run's own list.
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

  // No time limit: a run may wait for its user for hours.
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
