import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { record, tone } from '../server/testing/media-samples.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { addCard } from './kit/add-card.ts';
import { runApplication } from './kit/run-application.ts';

const PROVIDERS = ['runware', 'fal'];

const running = runApplication({ isShared: true, isSignedIn: true, hasProviders: true });

beforeAll(async () => {
  const { keyboard } = running.application.window;
  await keyboard.press('Control+,');
  for (const provider of PROVIDERS) {
    await find(`api-provider-key-${provider}`).fill(`${provider}-key`);
    await keyboard.press('Enter');
    await find(`api-provider-connection-${provider}`).getByText('Connected').waitFor();
  }
  await find('api-provider-close').click();
});

const { find } = running;

async function orderDraft(provider: string, position: { x: number; y: number }) {
  await addCard(running.application.window, { ...position, type: 'video' });
  await find('node-model-picker').click();
  await find(`model-picker-provider-${provider}`).click();
  await find(`model-picker-option-${provider}-${provider}-flux-3-video-draft`).click();
  await find('node-prompt-input').fill('A fox in the snow');
  await find('node-generate-button').click();
}

test('a draft of somebody’s own provider becomes the final film, or moves a character', async () => {
  const { window } = running.application;
  await orderDraft('fal', { x: 300, y: 200 });
  await find('node-enhance-button').click();
  await window.getByTitle('Enhanced Draft').waitFor();

  await find('canvas-node')
    .first()
    .click({ position: { x: 60, y: 40 } });
  await find('node-connector-right').first().click();
  await find('context-menu-item-motion-control').click();
  await find('node-controls')
    .getByText(/requires a character image/)
    .waitFor();
  await expect.poll(() => window.getByText('Character Image', { exact: true }).count()).toBe(1);
});

test('a sound of this computer leads to a clip whose model listens to it', async () => {
  const river = join(temporaryFolder('sounds'), 'river.flac');
  record(...tone(2), river);
  await addCard(running.application.window, { x: 260, y: 640, type: 'audio' });
  const choosing = running.application.window.waitForEvent('filechooser');
  await running.application.window.getByText('Choose a file').click();
  await (await choosing).setFiles(river);
  await find('canvas-node').getByText('river').waitFor();
  await find('node-connector-right').last().click();
  await find('context-menu-item-video-node').click();
  await find('node-model-picker').getByText('Seedance 2.5').waitFor();
});

test('a draft of Runware becomes the final film', async () => {
  await orderDraft('runware', { x: 1220, y: 250 });
  await find('node-enhance-button').last().click();
  const films = running.application.window.getByTitle('Enhanced Draft');
  await expect.poll(() => films.count()).toBe(2);
  const sent = async () =>
    (await running.providers.requests('POST /runware/v1')).map(({ notes }) => notes.task.inputs);
  await expect.poll(sent).toContainEqual({ draftCache: expect.any(String) });
});
