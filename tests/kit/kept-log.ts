import { beforeEach, vi } from 'vitest';

/** Keeps what each test of a file logs, in place of showing it. Returns the function that reads it. */
export function keepLog() {
  let log = '';
  beforeEach(() => {
    log = '';
    for (const level of ['log', 'warn', 'error'] as const) {
      vi.spyOn(console, level).mockImplementation((...parts) => {
        log += `${parts.map((part) => part?.stack ?? JSON.stringify(part)).join(' ')}\n`;
      });
    }
  });
  return () => log;
}
