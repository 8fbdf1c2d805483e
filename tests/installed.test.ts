import { spawnSync } from 'node:child_process';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  type Application,
  createProfile,
  type Profile,
  signInLink,
  signUp,
  startApplication,
  startShell,
} from './kit/application.ts';
import { invokeShell } from './kit/ask-shell.ts';
import { installApplication } from './kit/install-application.ts';

const SECRET = 'a-secret-of-the-build';

let profile: Profile;
let application: Application;
let folder: string;

beforeAll(async () => {
  profile = await createProfile();
  folder = await installApplication(profile, {
    OPENAI_API_KEY: SECRET,
    APP_DEVELOPMENT_PASSWORD: SECRET,
    CSC_KEY_PASSWORD: SECRET,
  });
}, 120_000);
afterAll(async () => {
  await application?.stop('SIGKILL');
  await profile?.remove();
});

test('an icon opens it, a picture is there again, and a sign-in link arrives', async () => {
  application = await startApplication(profile);
  await signUp(application.window);
  await application.window
    .getByTestId('canvas-background')
    .dblclick({ position: { x: 400, y: 300 } });
  await application.window.getByTestId('context-menu-item-image').click();
  await application.window.getByTestId('node-prompt-input').fill('A fox in the snow');
  await application.window.getByTestId('node-generate-button').click();
  await application.window.getByRole('img', { name: 'Generated' }).waitFor();
  // It would say first that FFmpeg is missing, which an icon's environment doesn't lead to.
  const frame = { videoUrl: '/library/videos/none.mp4', timeSeconds: 0 };
  expect(await invokeShell(application.window, 'freeze-frame', frame)).toMatchObject({
    ok: false,
    message: expect.stringContaining('not found'),
  });
  await application.stop();

  application = await startApplication(profile);
  await application.window.getByRole('img', { name: 'Generated' }).waitFor();
  const { link } = await signInLink(profile, 'grace@example.com', 'morlavex');
  startShell(profile, link);
  await application.window.getByText('Sign in as grace@example.com?').waitFor();
});

test('it brings the public settings along, and no secret of the build', () => {
  const search = (text: string) =>
    spawnSync('grep', ['-rlF', text, folder], { encoding: 'utf8' }).stdout;
  expect(search(profile.cloud.url)).toContain('.env.production');
  expect(search(SECRET)).toBe('');
});
