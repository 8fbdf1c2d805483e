import type { AskedNodes } from '../../agents/tools/asked-nodes.ts';
import { type AssistantStorage, storedList } from './stored-list.ts';

const MOST_KEPT = 20;

/**
 * Stores the state of the nodes in each open question. It survives a restart, because the person can
 * answer days later.
 */
export function createQuestionStore(storage: AssistantStorage) {
  const list = storedList<[key: string, asked: AskedNodes]>(
    storage,
    'morlavex.assistant.questions.v1',
  );
  const questions = new Map(list.read());
  return {
    find: (key: string) => questions.get(key),
    note(key: string, asked: AskedNodes) {
      questions.set(key, asked);
      list.write([...questions].slice(-MOST_KEPT));
    },
    forget(key: string) {
      if (questions.delete(key)) list.write(questions);
    },
  };
}
