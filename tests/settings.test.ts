/*
 * Goes through the settings, the feedback form and the log of calls as a user does, in one
 * application that all tests share. The first test restarts it on the same profile to see what was
 * kept, and the later ones run in the application started then. They also build on each other: the
 * feedback button is there only because the first test turned on the developer mode. What leaves
 * the application is read from the cloud's record of requests or from the clipboard.
 */
import { beforeEach, expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { startApplication } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { glimpse } from './kit/glimpse.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true, hasProviders: true });

// The settings may still be open.
beforeEach(() => running.application.window.keyboard.press('Escape'));

/**
 * Taken out once and still used after the restart, so it has to look in whichever application is
 * running at the time of the call.
 */
const { find } = running;
/**
 * Works whether or not the settings are open. The account button is clicked only when they aren't,
 * so one tab can follow another without closing anything.
 */
const openTab = async (tab: string) => {
  if (!(await find('settings').isVisible())) await find('account-button').click();
  await find(`account-tab-${tab}`).click();
};

test('what is set takes effect at once, and is there after a restart', async () => {
  const { window } = running.application;
  await find('account-button').click();
  await find('account-email').getByText('@').waitFor();
  await find('developer-mode-switch').click();
  // Agreed to in the settings, it isn't asked for any more beside the canvas.
  await find('agent-enabled-switch').click();
  await expect.poll(() => find('agent-enabled-switch').isChecked()).toBe(true);

  await openTab('appearance');
  await find('tile-orbit-dots').click();
  // Clicked by force, without waiting until the tile can be used. The light look is only announced
  // as coming soon, so the choice must stay on dark, which is checked after the restart.
  await find('tile-light').first().click({ force: true });
  await window.getByText('Coming soon').waitFor();
  await find('show-connections-switch').click();
  await openTab('sounds');
  await find('menuItem-sound').selectOption('tok');
  await find('menuItem-volume').fill('40');
  await openTab('updates');
  await find('updater-state').getByText('vdevelopment').waitFor();
  await expect.poll(() => find('check-for-updates').isDisabled()).toBe(true);
  await openTab('usage');
  await openTab('balance');
  await find('no-balances').waitFor();
  await window.keyboard.press('Escape');
  // The settings have to be gone before the application is stopped and started anew.
  await find('settings').waitFor({ state: 'detached' });

  await running.application.stop();
  // Replaced in the shared object, as the window taken at the start of this test belongs to the
  // application that was stopped. The same profile is what carries the settings over.
  running.application = await startApplication(running.profile);
  await find('account-button').click();
  await expect.poll(() => find('developer-mode-switch').isChecked()).toBe(true);
  await openTab('appearance');
  // The values of the chosen tiles in the order of the page. Inputs with a role are left out, so
  // that only the choices remain and no switches.
  const chosen = () =>
    find('settings')
      .locator('input:checked:not([role])')
      .evaluateAll((inputs) =>
        inputs.map((input) => (input as unknown as { value: string }).value),
      );
  // Only "orbit-dots" was chosen above. The other four are what was there before, and "dark" shows
  // that the click on the light tile changed nothing.
  expect(await chosen()).toEqual(['dark', 'orbit-dots', 'medium', 'small', 'bezier']);
  await expect.poll(() => find('show-connections-switch').isChecked()).toBe(true);
  await openTab('sounds');
  await expect.poll(() => find('menuItem-sound').inputValue()).toBe('tok');
  await expect.poll(() => find('menuItem-volume').inputValue()).toBe('40');
});

test('a trouble is told from where one stands, with a screenshot and without a prompt', async () => {
  const { window } = running.application;
  // It is there because the developer mode is on.
  await find('feedback-button').click();
  await find('feedback-message-input').fill('Too short');
  // Nine characters aren't enough to send. The longer sentence below is.
  await expect.poll(() => find('feedback-send').isDisabled()).toBe(true);
  await find('feedback-message-input').fill('The canvas turned green');
  // Waited for before the click that opens it, since the event could otherwise pass unseen. It is
  // awaited only when the files are handed over.
  const choosing = window.waitForEvent('filechooser');
  await find('feedback-add-screenshots').click();
  const file = { name: 'green.png', mimeType: 'image/png', buffer: Buffer.from('picture') };
  // Both files hold the same bytes, which aren't a real picture, so they can be told apart only by
  // name and type. The text file is refused without taking the other one with it, hence the single
  // screenshot in the request.
  await (await choosing).setFiles([file, { ...file, name: 'notes.txt', mimeType: 'text/plain' }]);
  await window.getByRole('alert').getByText('Use PNG, JPEG, or WebP screenshots.').waitFor();
  await find('feedback-screenshot').waitFor();
  // It is said for a second only.
  const status = '[data-testid="feedback-submit-status"]';
  // The watching starts before the click and is awaited after it, as the words could be gone by
  // the time one looked for them.
  const isThanked = glimpse(window, status, 'Feedback sent');
  await find('feedback-send').click();
  await isThanked;
  const received = await fetch(`${running.profile.cloud.url}/sandbox/requests`);
  const requests = (await received.json()) as { route: string; notes: unknown }[];
  expect(requests.find(({ route }) => route === 'POST /feedback')?.notes).toMatchObject({
    message: 'The canvas turned green',
    screenshots: 1,
  });
  await find('feedback-button').waitFor();
});

test('calls can be looked at, copied for a report and removed', async () => {
  const { window } = running.application;
  await addCard(running.application.window, { prompt: 'A secret fox' });
  await find('node-generate-button').click();
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  await openTab('logs');
  await find('log-row').getByText('Passed (200)').waitFor();
  await find('log-details').getByText('Settings Passed').waitFor();
  // A click needs exactly one match, so this also fails if more than one call is listed.
  await find('log-select').click();
  const isCopied = glimpse(window, '[data-testid="copy-run-data-button"]', 'Copied 1');
  await find('copy-run-data-button').click();
  await isCopied;
  const { text } = await askShell(window, 'read-clipboard');
  expect(JSON.parse(text).runs).toHaveLength(1);
  // The prompt of the card above contains these words, so their absence shows that a copied report
  // leaves the prompt out.
  expect(text).not.toContain('secret fox');
  await find('remove-logs').click();
  await find('settings').getByText('No AI generation calls logged yet').waitFor();
});

test('whoever lacks the key that may read a balance is shown how to make one', async () => {
  const { window } = running.application;
  await find('topbar-settings').click();
  await find('topbar-settings-api').click();
  await find('api-provider-key-fal').fill('fal-secret-4321');
  await find('api-provider-validate-fal').click();
  await find('api-provider-delete-fal').waitFor();
  await find('api-provider-close').click();
  // The key itself was accepted before. Only the question for the balance is refused, which is
  // what brings up the help.
  await running.providers.addFault('GET /fal/api/v1/account/billing', { status: 403 });
  await openTab('balance');
  await find('fal-admin-key-help').hover();
  const film = window.getByRole('tooltip').getByLabel('How to create and add a Fal Admin API key');
  // Turned into a plain object, so that the numbers can be handed from the page to the test.
  const place = () => film.evaluate((video) => video.getBoundingClientRect().toJSON());
  const isPlaying = () =>
    film.evaluate((video) => (video as unknown as { currentTime: number }).currentTime > 0);
  await expect.poll(isPlaying).toBe(true);
  const { left, top, bottom } = await place();
  expect(Math.min(left, top)).toBeGreaterThan(0);
  // The film ends above the upper edge of its help button, so it doesn't cover what one points at.
  expect(bottom).toBeLessThan((await find('fal-admin-key-help').boundingBox())!.y);
  await window.mouse.move(5, 5);
  await film.waitFor({ state: 'detached' });
  // The keyboard's focus has to open the film as well, with the pointer elsewhere.
  await find('fal-admin-key-help').focus();
  await film.waitFor();
});
