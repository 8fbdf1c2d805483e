/*
 * Plays whole stories in the running application: ordering pictures, chaining cards, being killed
 * half way, and having prompts rewritten. The tests run in order on one profile, and just the
 * first signs up, so the later ones lean on it. What the window shows is checked against what
 * reached the gateway, where counting the submissions of a prompt tells whether something was
 * ordered twice. Some tests stop the application and put a new one into `running.application`, so
 * a window taken before that is of no use afterwards.
 */
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { signUp, startApplication, submissions } from './kit/application.ts';
import { draftedText } from './kit/drafted-text.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pressAtOnce } from './kit/press-at-once.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true });

test('somebody signs up, describes a picture, sees it, and finds it again', async () => {
  const { window } = running.application;
  await signUp(window);
  await addCard(window, { prompt: 'A fox in the snow' });
  // The double click is meant: two quick presses must still give one submission, which the count
  // below checks.
  await window.getByTestId('node-generate-button').dblclick();

  const picture = window.getByTestId('canvas-node').getByRole('img', { name: 'Generated' });
  // An image element is there before its data is. `naturalWidth` stays 0 until the picture has
  // loaded, so being visible would not be enough.
  const isDrawn = () =>
    picture.evaluate((image: { naturalWidth?: number }) => Boolean(image.naturalWidth));
  await expect.poll(isDrawn).toBe(true);
  expect(await submissions(running.profile, 'A fox in the snow')).toBe(1);

  await running.application.stop();
  // The same profile is started again, so the picture has to come from what was stored. A count
  // that is still 1 shows that it was not ordered anew.
  running.application = await startApplication(running.profile);
  await running.application.window.getByRole('img', { name: 'Generated' }).waitFor();
  expect(await submissions(running.profile, 'A fox in the snow')).toBe(1);
});

test('a text and a picture make the next one, in four variations of which one fails', async () => {
  const { window } = running.application;
  const nodes = window.getByTestId('canvas-node');
  const place = (type: string, x: number) => addCard(window, { x, y: 260, type });
  await openNewCanvas(window);
  await place('image', 300);
  // The cursor is in the prompt already.
  await window.locator('[data-testid="node-prompt-input"]:focus').waitFor();
  await window.keyboard.type('A fox in the rain');
  // Whoever types on at once gets what was there before.
  await pressAtOnce(window, 'Control+Enter', 's');
  await nodes.getByRole('img', { name: 'Generated' }).waitFor();
  // The count goes by the whole prompt, so an "s" that slipped into the order would make this 0.
  expect(await submissions(running.profile, 'A fox in the rain')).toBe(1);

  await place('text', 760);
  await window.getByTestId('text-node-write-content').click();
  await window.keyboard.type('The same fox asleep');
  // The last node is the text card here. Choosing from the menu of its connector makes the third
  // card, already tied to the text, so just the picture has to be connected by hand.
  await nodes.last().getByTestId('node-connector-right').click();
  await window.getByTestId('context-menu-item-image-node').click();
  await nodes.nth(2).waitFor();
  await nodes
    .first()
    .getByTestId('canvas-node-card')
    .click({ position: { x: 300, y: 30 } });
  // Dragging from the connector has to draw a connection. If it took hold of the card instead, the
  // box would differ afterwards.
  const before = await nodes.first().boundingBox();
  await nodes
    .first()
    .getByTestId('node-connector-right')
    .dragTo(nodes.last().getByTestId('canvas-node-card'));
  expect(await nodes.first().boundingBox()).toEqual(before);
  await nodes.last().getByTestId('canvas-node-card').click();
  await nodes.last().getByText('1 image input').waitFor();

  await window.getByTestId('node-variations').click();
  await window.getByTestId('node-variations-4').click();
  // The fault has to be in place before the button is pressed. It is set once, so one of the four
  // orders gets the 400 and the other three go through.
  await fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/edits', status: 400 }),
  });
  await window.getByTestId('node-generate-button').click();
  await window.getByTestId('node-error-report').getByText('Some variations failed').waitFor();
  // Four variations less the failed one leave three results, of which the first is shown.
  await expect
    .poll(() => nodes.last().getByTestId('node-result-counter').textContent())
    .toBe('1 / 3');
});

test('a picture that was under way when the application was killed tells so', async () => {
  const { window } = running.application;
  await openNewCanvas(window);
  // The stalled answer keeps the picture under way for as long as the test needs to kill the
  // application.
  await fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await addCard(window, { prompt: 'A slow fox' });
  await window.getByTestId('node-generate-button').click();
  // Waits until the order has reached the gateway. Killed any earlier, the application might have
  // nothing under way to tell about.
  await expect.poll(() => submissions(running.profile, 'A slow fox')).toBe(1);

  // SIGKILL leaves the process no chance to tidy up, so the message after the start can rest only
  // on what was stored before.
  await running.application.stop('SIGKILL');
  running.application = await startApplication(running.profile);
  const failure = running.application.window.getByTestId('node-failure');
  await failure.getByText('Morlavex stopped before the model service answered.').waitFor();
  expect(await submissions(running.profile, 'A slow fox')).toBe(1);
});

/**
 * Taken once, though earlier tests have replaced the application by the time it is called, so it
 * has to look up the current window at each call.
 */
const { find } = running;

test('a prompt is written anew, follows its model, and can be taken back', async () => {
  const { window } = running.application;
  const prompt = find('node-prompt-input');
  const improve = window.getByRole('button', { name: 'Improve prompt' });
  await openNewCanvas(window);
  await addCard(running.application.window, { x: 300, y: 200 });
  await improve.click();
  await find('node-improve-error').getByText('Add a prompt or a media input first.').waitFor();
  await window.locator('[data-testid="node-prompt-input"]:focus').waitFor();

  await prompt.fill('A fox in the snow');
  await expect.poll(() => find('node-improve-error').count()).toBe(0);
  await improve.click();
  await window.locator('[data-testid=node-improve-prompt][aria-pressed=true]').waitFor();
  const improved = 'A fox in the snow, in soft morning light, with a shallow depth of field';
  await expect.poll(() => prompt.inputValue()).toBe(improved);

  await find('node-model-picker').click();
  await window
    .getByTestId(/^model-picker-provider-/)
    .first()
    .click();
  // Picking an option that is not selected makes sure that the model really changes. The prompt is
  // then written again for it, with the light after the depth of field instead of before.
  await window.locator('[role=option][aria-selected=false]').last().click();
  await expect.poll(() => prompt.inputValue()).toMatch(/field, in soft morning light/);

  await find('canvas-background').click({ position: { x: 900, y: 700 } });
  // Undoes the three steps from the last to the first: the words for the new model, the change of
  // model, and the first improvement. The click on the background comes before, so that the keys
  // are not pressed inside the prompt.
  for (const _ of ['the words', 'the model', 'the words']) await window.keyboard.press('Control+z');
  await find('canvas-node').click();
  await expect.poll(() => prompt.inputValue()).toBe('A fox in the snow');
});

test('words that are being rewritten are waited for, also by whoever goes to another project', async () => {
  const { application, profile } = running;
  // Holds the answers back from here on, until `answer()` is called. It has to come before the
  // press on improve, or the new words could arrive before anybody waits for them.
  const answer = await holdAnswers(profile.gateway, 'POST /chat/completions');
  await openNewCanvas(application.window);
  await addCard(running.application.window, { x: 300, y: 200, prompt: 'A cat at noon' });
  await find('node-improve-prompt').click();
  await find('node-generate-button').click();
  const wait = find('generation-loader').getByText('Its prompt is being improved');
  await wait.waitFor();
  // Opens the first row of the list, so it counts on the project with the cat being there.
  const comeBack = async () => {
    await find('topbar-projects').click();
    await find('project-row').first().getByRole('button').first().click();
  };

  await openNewCanvas(application.window);
  await comeBack();
  await wait.waitFor();
  // Leaves a second time, and now the words arrive while another project is open. The order must
  // go out all the same, with the improved prompt.
  await openNewCanvas(application.window);
  await answer();
  await expect.poll(() => draftedText(profile)).toContain('A cat at noon, in soft morning light');
  await comeBack();
  await application.window.getByRole('img', { name: 'Generated' }).waitFor();
  // The improved prompt begins with these very words, but counts as another one. Zero means that
  // the old words were not sent.
  expect(await submissions(profile, 'A cat at noon')).toBe(0);
});
