import { once } from 'node:events';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { film, record } from '../server/testing/media-samples.ts';
import { picturePath } from './fixtures/pictures.ts';
import { addCard } from './kit/add-card.ts';
import { startApplication, submissions } from './kit/application.ts';
import { closeAndAnswer } from './kit/close-and-answer.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

// Each test closes the application, and leaves a new one to the next.
const running = runApplication({ isShared: true, isSignedIn: true });
beforeEach(() => openNewCanvas(running.application.window));

const GENERATING = 'A generation is still running';

test('who closes over a picture that is being made can finish it first', async () => {
  const { window, process } = running.application;
  const faults = `${running.profile.gateway.url}/sandbox/faults`;
  const fault = { route: 'POST /v1/images/generations', delayMs: 600_000 };
  await fetch(faults, { method: 'POST', body: JSON.stringify(fault) });
  await addCard(window, { prompt: 'A slow fox' });
  await window.getByTestId('node-generate-button').click();
  // Until it is ordered, nothing could be lost.
  await window.getByText('Generating').first().waitFor();

  await closeAndAnswer(window, GENERATING, "Don't close");
  await window.getByTestId('canvas').waitFor();
  await closeAndAnswer(window, GENERATING, 'Finish first, then close');
  const notice = window.getByTestId('closing-notice');
  await notice.getByText('Closes when 1 generation is done').waitFor();
  await window.locator('[data-testid="closing-keep-open"]:focus').press('Enter');
  await notice.waitFor({ state: 'detached' });

  const ended = once(process, 'exit');
  await closeAndAnswer(window, GENERATING, 'Finish first, then close');
  await notice.waitFor();
  await fetch(faults, { method: 'DELETE' });
  await ended;

  running.application = await startApplication(running.profile);
  await running.application.window.getByRole('img', { name: 'Generated' }).waitFor();
  expect(await submissions(running.profile, 'A slow fox')).toBe(1);
});

test('who closes while a file is on its way can wait for it', async () => {
  const { window, process } = running.application;
  const file = join(running.profile.folder, 'lake.png');
  record(...film('teal'), '-frames:v', '1', file);
  const { promise: isAsked, resolve: goOn } = Promise.withResolvers<void>();
  await window.route('**/images/file?*', async (route) => {
    await isAsked;
    await route.continue();
  });
  await window.getByTestId('canvas-background').click({ button: 'right' });
  const choosing = window.waitForEvent('filechooser');
  await window.getByTestId('context-menu-item-upload').click();
  await (await choosing).setFiles([file]);
  await window.getByTestId('coming-media').waitFor();

  const ended = once(process, 'exit');
  await closeAndAnswer(window, 'Your latest changes are not saved', 'Save first, then close');
  await window.getByTestId('closing-notice').waitFor();
  goOn();
  await ended;
  running.application = await startApplication(running.profile);
  await running.application.window.getByRole('img', { name: 'Uploaded' }).waitFor();
});

test('who closes while writing on a picture can have that saved first', async () => {
  const { window, process } = running.application;
  const resultUrl = picturePath('lake', 600, 400);
  await pasteNodes(running, makeNode('lake', 'Image', { status: 'success', resultUrl }));
  await window.getByTestId('canvas-node').click({ button: 'right' });
  await window.getByTestId('context-menu-item-edit').click();
  await window.getByRole('button', { name: 'Doodle', exact: true }).click();
  await window.getByRole('button', { name: 'Text', exact: true }).click();
  await window.getByTestId('image-edit-transformed-content').click();
  await window.keyboard.type('Rye bread');
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor({ state: 'attached' });

  const ended = once(process, 'exit');
  await closeAndAnswer(window, 'Your latest changes are not saved', 'Save first, then close');
  await ended;
  running.application = await startApplication(running.profile);
  await expect.poll(() => running.application.window.getByTestId('canvas-node').count()).toBe(2);
});

test('a page that has crashed holds nothing back', async () => {
  const { window, process, log } = running.application;
  await window.evaluate('morlavex.reportChangesKept(false)');
  const session = await window.context().newCDPSession(window);
  session.send('Page.crash').catch(() => {});
  await expect.poll(log).toContain("the page's process is gone");
  const ended = once(process, 'exit');
  process.kill('SIGTERM');
  await ended;
});
