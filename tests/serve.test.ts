import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { addCard } from './kit/add-card.ts';
import { signUp } from './kit/application.ts';
import { launchBrowser } from './kit/browser.ts';

/**
 * A port that no other test gets meanwhile, and neither do those for the sandbox beside it: systems give
 * higher ones to whoever names none.
 */
const choosePort = () => 20_000 + Math.floor(Math.random() * 10_000);

/** Runs the command until the returned function is called, and answers what it has printed. */
async function serve(home: string, port: number) {
  const serving = spawn(process.execPath, [join(import.meta.dirname, '../scripts/serve.js')], {
    env: {
      PATH: process.env.PATH,
      HOME: home,
      PORT: String(port),
      // What a developer has set for their own page doesn't count.
      APP_BACKEND_BASE_URL: '',
      APP_CLOUD_BASE_URL: '',
      LIBRARY_DIR: join(home, 'library'),
      MORLAVEX_CONFIG_DIR: home,
      MORLAVEX_SANDBOX_DATA: home,
    },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const hasEnded = once(serving, 'exit');
  const stop = async () => {
    serving.kill();
    await hasEnded;
  };
  onTestFinished(stop);
  let said = '';
  for await (const text of serving.stdout.setEncoding('utf8')) {
    said += text;
    if (said.includes('?key=')) break;
  }
  return { said, stop };
}

test('one command serves a page in which one can sign up, ask the assistant, and go on after it was started anew', async () => {
  const home = temporaryFolder('serve');
  const port = choosePort();
  const { said, stop } = await serve(home, port);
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

  await stop();
  await serve(home, port);
  await addCard(page, { y: 260, prompt: 'A fox' });
  await page.getByTestId('node-generate-button').click();
  await page.getByRole('img', { name: 'Generated' }).waitFor();
});
