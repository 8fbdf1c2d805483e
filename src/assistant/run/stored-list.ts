/*
 * Keeps a list as JSON under one storage key, where a failed read gives an empty list and a failed
 * write only a warning.
 */
import { listOf } from '../../../shared/fields.ts';

export type AssistantStorage = Pick<Storage, 'getItem' | 'setItem'>;

/** A short list in the browser's storage, which outlasts the window. */
export const storedList = <Entry>(storage: AssistantStorage, key: string) => ({
  read(): Entry[] {
    try {
      return listOf<Entry>(JSON.parse(storage.getItem(key) ?? '[]'));
    } catch {
      return [];
    }
  },
  write(entries: Iterable<Entry>) {
    try {
      // Spreading matters for a Set, which would be written as {} otherwise.
      storage.setItem(key, JSON.stringify([...entries]));
    } catch (error) {
      console.warn(`[Agent] Failed to keep ${key}:`, error);
    }
  },
});
