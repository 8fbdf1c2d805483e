import { afterEach, beforeEach, vi } from 'vitest';

/** Plays the tests of a file without waiting for any timer, and without what the assistant logs. */
export function playWithoutWaiting() {
  beforeEach(() => {
    for (const level of ['debug', 'warn', 'error'] as const)
      vi.spyOn(console, level).mockReturnValue();
    vi.useFakeTimers();
    vi.setTimerTickMode('nextTimerAsync');
  });
  afterEach(() => {
    vi.useRealTimers();
  });
}
