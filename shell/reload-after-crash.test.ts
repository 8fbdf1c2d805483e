/*
 * Lets a fake window crash repeatedly and counts the reloads, the questions to the person and the
 * calls to quit. The steps build on each other, since the mocks are never reset.
 */
import { EventEmitter } from 'node:events';
import type { BrowserWindow } from 'electron';
import { expect, test, vi } from 'vitest';
import { reloadAfterCrash } from './reload-after-crash.ts';

/**
 * The mock factories run before the module's own constants exist, so these functions have to be
 * hoisted with them.
 */
const { quit, showMessageBox } = vi.hoisted(() => ({ quit: vi.fn(), showMessageBox: vi.fn() }));
vi.mock('electron', () => ({ app: { name: 'Morlavex', quit } }));
vi.mock('./dialogs.ts', () => ({ showMessageBox }));

test('a page that crashes again and again is left to the person', async () => {
  const webContents = Object.assign(new EventEmitter(), { reload: vi.fn() });
  reloadAfterCrash({ webContents, isDestroyed: () => false } as unknown as BrowserWindow);
  async function crash(reason = 'crashed') {
    webContents.emit('render-process-gone', {}, { reason });
    // The reload is itself scheduled with setImmediate. The second wait leaves time for what
    // follows the dialog's answer.
    await new Promise(setImmediate);
    await new Promise(setImmediate);
  }
  await crash('clean-exit');
  expect(webContents.reload).not.toHaveBeenCalled();
  for (let i = 0; i < 3; i++) await crash();
  expect([webContents.reload.mock.calls.length, showMessageBox.mock.calls.length]).toEqual([3, 0]);

  showMessageBox.mockResolvedValueOnce({ response: 0 });
  await crash();
  expect(webContents.reload).toHaveBeenCalledTimes(4);
  // "Try again" emptied the list, and its own reload was the first of a new three. These two fill
  // it, so the next crash asks again, and closing leaves the count at 4 + 2 = 6.
  for (let i = 0; i < 2; i++) await crash();
  showMessageBox.mockResolvedValueOnce({ response: 1 });
  await crash();
  expect([webContents.reload.mock.calls.length, quit.mock.calls.length]).toEqual([6, 1]);
});
