import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { signUp } from './kit/application.ts';
import { launchBrowser } from './kit/browser.ts';

test('one command serves a page in which one can sign up and ask the assistant', async () => {
  const home = temporaryFolder('serve');
  const serving = spawn(process.execPath, [join(import.meta.dirname, '../scripts/serve.js')], {
    env: {
      PATH: process.env.PATH,
      HOME: home,
      PORT: '0',
      // What a developer has set for their own page doesn't count.
      APP_BACKEND_BASE_URL: '',
      APP_CLOUD_BASE_URL: '',
      LIBRARY_DIR: join(home, 'library'),
      MORLAVEX_CONFIG_DIR: home,
      MORLAVEX_SANDBOX_DATA: home,
    },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(async () => {
    serving.kill();
    await once(serving, 'exit');
  });
  let said = '';
  for await (const text of serving.stdout.setEncoding('utf8')) {
    said += text;
    if (said.includes('?key=')) break;
  }
  expect(said).toContain('the sandbox stands in');

  const browser = await launchBrowser();
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  // As from a mail or a chat in the browser.
  await page.setContent(`<a href="${/http:\S+/.exec(said)![0]}">Morlavex</a>`);
  await page.getByRole('link').click();
  await signUp(page);
  await page.getByTestId('ask-morly-button').click();
  await page.getByTestId('new-agent-prompt-input').fill('Hello');
  await page.getByTestId('new-agent-send-button').click();
  await page.getByTestId('new-agent-agree').click();
  await page.getByRole('log').getByText('This is the sandbox').waitFor();
});
