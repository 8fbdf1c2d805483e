/*
 * Checks which addresses reach Electron's shell.openExternal, mocked here so that nothing is
 * really opened. A refused address must both reject and leave the mock uncalled.
 */
import { shell } from 'electron';
import { expect, test, vi } from 'vitest';
import { openOutside } from './open-outside.ts';

vi.mock('electron', () => ({ shell: { openExternal: vi.fn() } }));

test.each([
  { address: 'https://example.com/a', opened: true },
  { address: 'mailto:someone@example.com', opened: true },
  { address: 'file:///etc/passwd', opened: false },
  { address: 'smb://server/share', opened: false },
  { address: 'javascript:alert(1)', opened: false },
  { address: 'example.com', opened: false },
])('$address opens outside: $opened', async ({ address, opened }) => {
  // The rows share one mock, so calls from an earlier row would be counted here.
  vi.mocked(shell.openExternal).mockClear();
  const opening = openOutside(address);
  if (opened) await opening;
  else await expect(opening).rejects.toThrow('Only web and e-mail addresses');
  expect(shell.openExternal).toHaveBeenCalledTimes(opened ? 1 : 0);
});
