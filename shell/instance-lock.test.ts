/*
 * Checks what happens when the single instance lock is refused at first, with a newly loaded
 * module for each case.
 */
import { expect, test, vi } from 'vitest';

const requestSingleInstanceLock = vi.fn();
vi.mock('electron', () => ({ app: { requestSingleInstanceLock } }));

test('only a version that was just installed waits for the other one to end', async () => {
  requestSingleInstanceLock.mockReturnValueOnce(false).mockReturnValue(true);
  vi.stubEnv('APPIMAGE_SILENT_INSTALL', 'true');
  const updated = await import('./instance-lock.ts');
  expect(updated.becomeOnlyInstance()).toBe(true);

  // The earlier default answer, true, remains. A second request would therefore succeed, and false
  // means that the first refusal was final.
  vi.resetModules();
  requestSingleInstanceLock.mockReturnValueOnce(false);
  const second = await import('./instance-lock.ts');
  expect(second.becomeOnlyInstance()).toBe(false);
});
