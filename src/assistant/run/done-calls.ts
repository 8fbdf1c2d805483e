import type { AgentToolResult } from '../../../shared/agent/run.ts';
import { type AssistantStorage, keptList } from './kept-list.ts';

const MOST_KEPT = 20;

/**
 * What was done on the canvas, until the run has heard of it. A call that comes again is only answered
 * again, by the next window too as soon as the change is on the disk.
 */
export function createDoneCalls(storage: AssistantStorage) {
  const list = keptList<[key: string, result: AgentToolResult]>(
    storage,
    'morlavex.assistant.done-calls.v1',
  );
  const results = new Map(list.read());
  let saved = new Set(results.keys());
  /** Whoever opens the conversation just then may still read that the run waits for them. */
  const answered = new Set<string>();

  const write = () => list.write([...results].filter(([key]) => saved.has(key)).slice(-MOST_KEPT));

  return {
    find: (key: string) => results.get(key),
    note(key: string, result: AgentToolResult) {
      results.set(key, withoutMedia(result) as AgentToolResult);
    },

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
