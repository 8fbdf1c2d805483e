import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { RequestName } from '../shared/contracts/index.ts';
import type { Payload } from '../shared/ipc-contracts.ts';
import {
  type Application,
  createProfile,
  type Profile,
  startApplication,
} from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';

let profile: Profile;
let application: Application;

beforeEach(async () => {
  profile = await createProfile();
  profile.env.MORLAVEX_SANDBOX_DIALOGS = join(profile.folder, 'dialogs');
  application = await startApplication(profile);
});
afterEach(async () => {
  await application?.stop('SIGKILL');
  await profile.remove();
});

const ask = <Name extends RequestName>(name: Name, payload: Payload<Name>) =>
  askShell(application.window, name, payload);

test('a picture of the library is copied, pasted and saved beside its namesake', async () => {
  const picture = sharp({ create: { width: 30, height: 20, channels: 3, background: 'teal' } });
  mkdirSync(join(profile.libraryDir, 'images'), { recursive: true });
  const webp = await picture.webp().toBuffer();
  writeFileSync(join(profile.libraryDir, 'images/a.webp'), webp);
  const sourceUrl = '/library/images/a.webp';

  await ask('write-clipboard', { text: 'A teal picture', imageSourceUrl: sourceUrl });
  const pasted = await ask('read-clipboard', {});
  expect(pasted.text).toBe('A teal picture');
  const png = Buffer.from(pasted.imageDataUrl.replace('data:image/png;base64,', ''), 'base64');
  expect(await sharp(png).metadata()).toMatchObject({ format: 'png', width: 30, height: 20 });

  const directory = join(profile.folder, 'saved');
  mkdirSync(directory);
  writeFileSync(join(profile.folder, 'dialogs'), JSON.stringify({ filePaths: [directory] }));
  const item = { sourceUrl, defaultFilename: 'teal.webp' };
  expect(await ask('save-all-media-to-device', { items: [item, item] })).toEqual({
    success: true,
    directory,
    savedFiles: [join(directory, 'teal.webp'), join(directory, 'teal_2.webp')],
  });
  expect(readFileSync(join(directory, 'teal_2.webp'))).toEqual(webp);
});
