/*
 * Checks how the events of an answer are batched, ordered and cut off at a tool call written as
 * markup. Fake timers let the tests decide when the batch's waiting time is over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NewRunEvent } from '../../../shared/agent/run.ts';
import { createAnswerEvents } from './answer-events.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Here words() has one string per event, so the tests see how the text was batched and not just
 * what it says.
 */
function listen() {
  const told: NewRunEvent[] = [];
  const answer = createAnswerEvents((event) => told.push(event));
  const say = (...texts: string[]) => {
    for (const text of texts) answer.take({ type: 'text-delta', text });
  };
  const words = () =>
    told.flatMap((event) => (event.type === 'assistant_delta' ? event.delta : []));
  return { answer, told, say, words };
}

test('tells words together for a moment, and before whatever comes after them', () => {
  const { answer, say, words, told } = listen();
  // Two hundreds stay below the 256 characters at which a batch is sent; the third makes 300 and
  // sends them all at once.
  const hundred = 'x'.repeat(100);
  say(hundred, hundred);
  expect(words()).toEqual([]);
  say(hundred);
  expect(words()).toEqual([hundred.repeat(3)]);
  say('soon');
  vi.advanceTimersByTime(100);
  expect(words().at(-1)).toBe('soon');
  say('before');
  answer.take({ type: 'reasoning-delta', id: 'a', text: 'Hm' });
  expect(told.slice(-2).map(({ type }) => type)).toEqual(['assistant_delta', 'reasoning_delta']);
});

// In the first case "<tool" was taken before "_call" completed the tag, so it stays visible. In
// the second, the tag arrives within a single piece, which is dropped whole. In the third,
// "function" doesn't directly follow a "<".
test.each([
  { texts: ['I place it. <tool', '_call>{}', ' Done'], shown: 'I place it. <tool' },
  { texts: ['Fine: a < b, and </ Parameter> ends it'], shown: '' },
  {
    texts: ['A <b>function</b> in ', 'the city hall'],
    shown: 'A <b>function</b> in the city hall',
  },
])('stops where a call is spelled out: $texts', ({ texts, shown }) => {
  const { answer, say, words } = listen();
  say(...texts);
  // The short texts would otherwise wait for a timer that the fake clock doesn't advance.
  answer.flush();
  expect([words().join(''), answer.text()]).toEqual([shown, shown]);
});

test('the last word of a long answer costs no more than the first', () => {
  const { answer, say } = listen();
  // If each word caused a search of the whole text, the work would grow with the square of the
  // length.
  for (let word = 0; word < 300_000; word++) say('rain ');
  expect(answer.text()).toHaveLength(1_500_000);
});
