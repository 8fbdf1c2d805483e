import type { AgentToolResult } from '../../../shared/agent/run.ts';
import { listOf } from '../../../shared/fields.ts';

export type DoneCallStorage = Pick<Storage, 'getItem' | 'setItem'>;

const KEY = 'morlavex.assistant.done-calls.v1';
const MOST_KEPT = 20;

type Entry = [key: string, result: AgentToolResult];

/**
 * What was done on the canvas, until the run has heard of it. A call that comes again is only answered
 * again, by the next window too as soon as the change is on the disk.
 */
export function createDoneCalls(storage: DoneCallStorage) {
  const results = new Map<string, AgentToolResult>(read());
  let saved = new Set(results.keys());
  /** Whoever opens the conversation just then may still read that the run waits for them. */
  const answered = new Set<string>();

  function read(): Entry[] {
    try {
      return listOf<Entry>(JSON.parse(storage.getItem(KEY) ?? '[]'));
    } catch {
      return [];
    }
  }

  function write() {
    const entries = [...results].filter(([key]) => saved.has(key)).slice(-MOST_KEPT);
    const told = entries.map(([key, result]) => [key, withoutMedia(result)]);
    try {
      storage.setItem(KEY, JSON.stringify(told));
    } catch (error) {
      console.warn('[Agent Tool] Failed to note what was done:', error);
    }
  }

  return {
    find: (key: string) => results.get(key),
    note: (key: string, result: AgentToolResult) => void results.set(key, result),

    /** The canvas was saved, with all that was done to it so far. */
    keep() {
      saved = new Set(results.keys());
      write();
    },

    isAnswered: (key: string) => answered.has(key),
    noteAnswer(key: string) {
      answered.add(key);
      results.delete(key);
      if (saved.delete(key)) write();
    },
  };
}

/** Of the whole canvas, which may be large, the backend needs only how it is connected. */
export const withoutMedia = ({ nodes, ...result }: AgentToolResult) => ({
  ...result,
  ...(nodes && { nodes: nodes.map(({ id, parentIds }) => ({ id, parentIds })) }),
});
