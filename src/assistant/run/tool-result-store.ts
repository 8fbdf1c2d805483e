import type { AgentToolResult } from '../../../shared/agent/run.ts';
import { type AssistantStorage, storedList } from './stored-list.ts';

const MOST_KEPT = 20;

/**
 * Remembers the results of tool calls until the run has received them. When the run repeats a call, it
 * gets the stored result, and the canvas isn't changed twice. Results are also kept for the next window
 * once the canvas is saved.
 */
export function createToolResultStore(storage: AssistantStorage) {
  const list = storedList<[key: string, result: AgentToolResult]>(
    storage,
    'morlavex.assistant.done-calls.v1',
  );
  const results = new Map(list.read());
  let saved = new Set(results.keys());
  /**
   * The calls whose results the run has received. A conversation that was loaded just before may still
   * list them as waiting.
   */
  const answered = new Set<string>();

  const write = () => list.write([...results].filter(([key]) => saved.has(key)).slice(-MOST_KEPT));

  return {
    find: (key: string) => results.get(key),
    note(key: string, result: AgentToolResult) {
      results.set(key, result);
    },

    /** Called when the canvas was saved with all changes so far. */
    keep() {
      saved = new Set(results.keys());
      write();
    },

    /** Notes a result that has changed nothing, and so doesn't have to wait until the canvas is saved. */
    noteAndKeep(key: string, result: AgentToolResult) {
      results.set(key, result);
      saved.add(key);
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
