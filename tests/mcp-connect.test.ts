/*
 * Goes through the settings for connecting agents in one long session and compares the window with
 * the configuration files on disk. Cursor is connected, gets a new token and is disconnected;
 * OpenCode starts with a foreign entry and has to be left alone. Each step builds on the state the
 * one before it left, and `entry` reads the address and token from the window anew, so the same
 * comparison holds before and after the token changes.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { askShell } from './kit/ask-shell.ts';
import { runApplication } from './kit/run-application.ts';

/**
 * The foreign server has the very name the application uses for its own entry, but another
 * address. That clash is what the refusal below is about.
 */
const FOREIGN = '{ "mcp": { "servers": { "Morlavex": { "url": "https://example.com/mcp" } } } }';

const running = runApplication({
  isSignedIn: true,
  prepare({ env }) {
    const folder = join(env.XDG_CONFIG_HOME as string, 'opencode');
    // The file has to be there before the application starts, in the configuration folder that its
    // environment names.
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'opencode.json'), FOREIGN);
  },
});

test('somebody connects an agent by keyboard, replaces the token, copies it, and lets the agent go', async () => {
  const { window } = running.application;
  const find = (part: string) => window.getByTestId(`mcp-connect-${part}`);
  // Passed as a string, the expression is evaluated in the page, where `document` exists.
  const focused = () =>
    window.evaluate<string>('document.activeElement.getAttribute("data-testid")');
  // Reads the file at each call, so every comparison sees what is on disk at that moment.
  const serversOfCursor = () =>
    JSON.parse(readFileSync(join(running.profile.folder, '.cursor/mcp.json'), 'utf8')).mcpServers;
  /** As the window shows it now. */
  const entry = async () => ({
    url: await find('url').inputValue(),
    headers: { Authorization: `Bearer ${await find('token').inputValue()}` },
  });

  await window.getByTestId('topbar-settings').press('Enter');
  await window.getByTestId('topbar-settings-mcp').press('Enter');
  const cursor = window.getByRole('switch', { name: 'Cursor' });
  await cursor.focus();
  await window.keyboard.press('Space');
  await find('agent-cursor').getByText('Configured', { exact: true }).waitFor();
  await find('count').getByText('1 / 14').waitFor();
  // Disabled for as long as it took, the switch would otherwise have lost the keys.
  await expect.poll(focused).toBe('mcp-connect-switch-cursor');
  // Kept to prove later that the token has changed.
  const token = await find('token').inputValue();
  expect(serversOfCursor()).toEqual({ Morlavex: await entry() });

  await find('agent-opencode').click();
  await find('error').getByText('belongs to another connection').waitFor();
  // The switch must fall back to off, since nothing was connected.
  await expect.poll(() => window.getByRole('switch', { name: 'OpenCode' }).isChecked()).toBe(false);

  await find('details').click();
  await find('show-token').click();
  // The second press lands where the question then has its answer.
  await find('replace').dblclick();
  await find('replace-now').click();
  // The message names OpenCode because its entry was not rewritten along with the token.
  await find('error').getByText('Token replaced. Review setup for OpenCode.').waitFor();
  await expect.poll(() => find('token').inputValue()).not.toBe(token);
  // The token was made visible above. The new one starts hidden again.
  await expect.poll(() => find('token').getAttribute('type')).toBe('password');
  // `entry` now holds the new token, so Cursor's file must have been rewritten, not just the
  // window.
  expect(serversOfCursor()).toEqual({ Morlavex: await entry() });

  await find('copy').click();
  await find('status').getByText('MCP configuration copied.').waitFor();
  const { text } = await askShell(window, 'read-clipboard');
  // The copied form carries a `type` that Cursor's own entry does not have.
  expect(JSON.parse(text)).toEqual({
    mcpServers: { Morlavex: { type: 'http', ...(await entry()) } },
  });

  await cursor.click();
  await find('status').getByText('Morlavex removed from Cursor.').waitFor();
  expect(serversOfCursor()).not.toHaveProperty('Morlavex');

  await find('access').hover();
  await window.getByRole('tooltip').getByText('Agents can access the canvas').waitFor();
  // The first Escape closes the tooltip alone, and the dialog with its switch stays. The second
  // one closes the dialog.
  await window.keyboard.press('Escape');
  await window.getByRole('tooltip').waitFor({ state: 'hidden' });
  await expect.poll(() => cursor.isVisible()).toBe(true);
  await window.keyboard.press('Escape');
  await window.getByTestId('mcp-connect').waitFor({ state: 'detached' });
  // The focus returns to the button that opened the settings, so somebody at the keyboard can go
  // on from there.
  expect(await focused()).toBe('topbar-settings');
});
