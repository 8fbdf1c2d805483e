import { EventEmitter } from 'node:events';
import type { AgentRunEvent } from '../../shared/agent/run.ts';

const MOST_LISTENERS_EXPECTED = 100;

export type AgentEventBus = ReturnType<typeof createAgentEventBus>;

/**
 * Sends the events of a run to its open streams, and the changes of a canvas's queue to those that
 * wait for them.
 */
export function createAgentEventBus() {
  const hub = new EventEmitter().setMaxListeners(MOST_LISTENERS_EXPECTED);
  const subscribe = <Told extends unknown[]>(
    channel: string,
    listener: (...told: Told) => void,
  ) => {
    hub.on(channel, listener);
    return () => void hub.off(channel, listener);
  };
  return {
    publishRunEvent: (runId: string, event: AgentRunEvent) => void hub.emit(`run:${runId}`, event),
    subscribeToRunEvents: (runId: string, listener: (event: AgentRunEvent) => void) =>
      subscribe(`run:${runId}`, listener),
    publishQueueChange: (workflowId: string) => void hub.emit(`queue:${workflowId}`),
    subscribeToQueueChanges: (workflowId: string, listener: () => void) =>
      subscribe(`queue:${workflowId}`, listener),
  };
}
