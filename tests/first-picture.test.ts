import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  type Application,
  createProfile,
  type Profile,
  signUp,
  startApplication,
  submissions,
} from './application.ts';

let profile: Profile;
let application: Application;

beforeEach(async () => {
  profile = await createProfile();
  application = await startApplication(profile);
});
afterEach(async () => {
  await application.stop('SIGKILL');
  await profile.remove();
});

test('somebody signs up, describes a picture, sees it, and finds it again', async () => {
  const { window } = application;
  await signUp(window);
  await window.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 300 } });
  await window.getByTestId('context-menu-item-image').click();
  await window.getByTestId('node-prompt-input').fill('A fox in the snow');
  await window.getByTestId('node-generate-button').dblclick();

  const picture = window.getByTestId('canvas-node').getByRole('img', { name: 'Generated' });
  const isDrawn = () =>
    picture.evaluate((image: { naturalWidth?: number }) => Boolean(image.naturalWidth));
  await expect.poll(isDrawn, { timeout: 15_000 }).toBe(true);
  expect(await submissions(profile, 'A fox in the snow')).toBe(1);

  await application.stop();
  application = await startApplication(profile);
  await application.window.getByRole('img', { name: 'Generated' }).waitFor();
  expect(await submissions(profile, 'A fox in the snow')).toBe(1);
}, 120_000);

test('a picture that was under way when the application was killed tells so', async () => {
  const { window } = application;
  await signUp(window);
  await fetch(`${profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await window.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 300 } });
  await window.getByTestId('context-menu-item-image').click();
  await window.getByTestId('node-prompt-input').fill('A slow fox');
  await window.getByTestId('node-generate-button').click();
  await expect.poll(() => submissions(profile, 'A slow fox'), { timeout: 15_000 }).toBe(1);

  await application.stop('SIGKILL');
  application = await startApplication(profile);
  const failure = application.window.getByTestId('node-failure');
  await failure.getByText('Morlavex was closed before the model service answered.').waitFor();
  expect(await submissions(profile, 'A slow fox')).toBe(1);
}, 120_000);
