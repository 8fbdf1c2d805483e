import { once } from 'node:events';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { startApplication, submissions } from './kit/application.ts';
import { closeAndAnswer } from './kit/close-and-answer.ts';
import { mountSmallDisk } from './kit/full-disk.ts';
import { runApplication } from './kit/run-application.ts';

const disk = mountSmallDisk('16m');
afterAll(() => disk?.remove());

const running = runApplication({
  isSignedIn: true,
  /** As on most machines, the library and the drafts share one disk. */
  prepare({ env, folder }) {
    const place = disk?.folder ?? '';
    env.LIBRARY_DIR = join(place, 'library');
    const settings = join(folder, 'config/Morlavex Dev');
    for (const path of [join(place, 'drafts'), settings]) mkdirSync(path, { recursive: true });
    symlinkSync(join(place, 'drafts'), join(settings, 'drafts'));
  },
});

test.skipIf(!disk)(
  'on a full disk nothing is ordered, and nothing lost by signing out or closing',
  async () => {
    const { window, process } = running.application;
    await addCard(window);
    const prompt = window.getByTestId('node-prompt-input');
    await prompt.fill('A fox');
    await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();

    disk?.fill();
    await prompt.fill('A fox in the snow');
    await window.getByTestId('node-generate-button').click();
    await window
      .getByTestId('node-error-report')
      .getByText('The disk is full. Nothing was ordered.')
      .waitFor();
    await window
      .getByTestId('save-trouble')
      .getByText('your latest changes are only here')
      .waitFor();
    expect(await submissions(running.profile, 'A fox in the snow')).toBe(0);

    await window.getByTestId('account-button').click();
    await window.getByTestId('sign-out').click();
    await window.getByTestId('unkept-changes-save').click();
    await window.getByTestId('dialog-trouble').getByText('still could not be saved').waitFor();
    await window.getByTestId('unkept-changes-stay').click();
    await expect.poll(() => prompt.inputValue()).toBe('A fox in the snow');

    const ended = once(process, 'exit');
    await closeAndAnswer(window, 'Your latest changes are not saved', 'Save first, then close');
    disk?.makeRoom();
    await ended;

    running.application = await startApplication(running.profile);
    const { window: next } = running.application;
    await next.getByTestId('canvas-node-card').click();
    const words = next.getByTestId('node-prompt-input').getByText('A fox in the snow');
    await words.waitFor();
  },
);
