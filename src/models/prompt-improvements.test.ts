/*
 * Follows two overlapping improvements of one node through start, finish and reset, while a
 * listener counts the changes.
 */
import { expect, test, vi } from 'vitest';
import { resetSessionModelMemory } from './model-memory.ts';
import {
  finishPromptImprovement,
  getPromptImprovement,
  startPromptImprovement,
  subscribePromptImprovements,
} from './prompt-improvements.ts';

test('only the newest improvement of a node ends it, and only changes are told', () => {
  const listener = vi.fn();
  const unsubscribe = subscribePromptImprovements(listener);
  const first = startPromptImprovement('a', 'Improving');
  const second = startPromptImprovement('a', 'Improving again');
  // The second start has replaced this id, so the call changes nothing.
  finishPromptImprovement('a', first);
  expect(getPromptImprovement('a')?.loadingText).toBe('Improving again');
  finishPromptImprovement('a', second);
  expect(getPromptImprovement('a')).toBeNull();
  resetSessionModelMemory();
  // Two starts and one finish that counted. The reset has no failures to clear and stays silent.
  expect(listener).toHaveBeenCalledTimes(3);
  unsubscribe();
});
