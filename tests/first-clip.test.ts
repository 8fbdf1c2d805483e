/*
 * Drives the real application window through making clips and counts, in the sandboxes behind it,
 * how often each prompt was submitted. The application and its profile are shared by the tests,
 * and each test begins on a new canvas. The first test kills and replaces the application, so the
 * window has to be read from `running` at the time of use and not kept from one test to the next.
 */
import { beforeEach, expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { startApplication, submissions } from './kit/application.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { drag, spotOf } from './kit/pointer.ts';
import { runApplication } from './kit/run-application.ts';

const PATIENCE = { timeout: 60_000 };

const running = runApplication({ isShared: true, isSignedIn: true });
beforeEach(() => openNewCanvas(running.application.window));

const { find } = running;

/** Adds a node at the place and describes it. */
const add = (type: 'image' | 'video', prompt: string, x: number, y: number) =>
  addCard(running.application.window, { x, y, type, prompt });

test('a clip that was under way when the application was killed arrives, and is paid once', async () => {
  const misbehave = (fault: object) =>
    fetch(`${running.profile.cloud.url}/sandbox/faults`, {
      method: 'POST',
      body: JSON.stringify(fault),
    });
  // Nobody hears of the finished clip before the kill.
  const route = 'POST /managed/media/interactions/status';
  // A thousand refusals outlast the polling before the kill, so the clip cannot arrive early.
  await misbehave({ route, status: 503, times: 1000 });
  await add('video', 'A slow river', 400, 300);
  // The second click of the pair must not order a second clip, which the count at the end also
  // covers.
  await find('node-generate-button').dblclick();
  // It asks for the clip as soon as it knows under which name it is made.
  const isAskedFor = async () => {
    const received = await fetch(`${running.profile.cloud.url}/sandbox/requests`);
    return ((await received.json()) as { route: string }[]).some(
      (request) => request.route === route,
    );
  };
  await expect.poll(isAskedFor, PATIENCE).toBe(true);

  // SIGKILL leaves no chance to save anything on the way out, so the restart has only what was
  // already stored.
  await running.application.stop('SIGKILL');
  // Must come before the restart, or the new process would meet the remaining refusals. The
  // profile stays the same, as it holds the unfinished work.
  await fetch(`${running.profile.cloud.url}/sandbox/faults`, { method: 'DELETE' });
  running.application = await startApplication(running.profile);
  await find('node-clip').waitFor(PATIENCE);
  expect(await submissions(running.profile, 'A slow river')).toBe(1);
});

test('two pictures become the start and the end of a clip, which others go on from', async () => {
  const { window } = running.application;
  for (const [prompt, y] of [
    ['A closed flower', 130],
    ['An open flower', 640],
  ] as const) {
    await add('image', prompt, 260, y);
    await find('node-generate-button').click();
    // The upper picture is number 0 and the lower one number 1. Waiting for number 0 in the second
    // round would succeed at once, on the picture that already exists.
    await window
      .getByRole('img', { name: 'Generated' })
      .nth(y > 300 ? 1 : 0)
      .waitFor(PATIENCE);
  }
  // The last connector belongs to the second picture, so the clip starts out joined to that one
  // only. The first picture is joined by the drag further down.
  await find('node-connector-right').last().click();
  await find('context-menu-item-video-node').click();
  await find('node-prompt-input').fill('The flower opens');
  await window.getByText('Ready to animate').waitFor();

  const clip = await spotOf(find('canvas-node').nth(2));
  const first = await spotOf(find('canvas-node').first());
  await window.mouse.click(first.x, first.y);
  const plus = await spotOf(find('node-connector-right').first());
  // Longer than a click.
  await drag(window, plus, clip.x - plus.x, clip.y - plus.y, 250);
  await window.mouse.click(clip.x, clip.y - 60);
  // Alone, the model that a new clip starts with would leave out the second picture.
  const notice = await find('node-model-notice').textContent();
  expect(notice).toMatch(/doesn’t take a start and an end frame\. Video Omni 1\.1 takes its place/);
  const frames = window.getByRole('button', { name: /Frame\. Drag/ });
  // Polled, because the two frames may not be labelled yet right after the drag.
  await expect.poll(() => frames.allTextContents()).toEqual(['Start Frame', 'End Frame']);
  await window.getByRole('button', { name: 'Switch Places' }).click();

  await find('node-generate-button').click();
  await find('node-clip').waitFor(PATIENCE);
  expect(await submissions(running.profile, 'The flower opens')).toBe(1);
  const tasks = await fetch(`${running.profile.gateway.url}/sandbox/requests`);
  // The gateway must have been given a task that starts from pictures; one made from the text
  // alone would also show a clip.
  expect(await tasks.json()).toContainEqual(
    expect.objectContaining({ notes: expect.objectContaining({ task: 'image_to_video' }) }),
  );

  // The last connector is now that of the clip, so the freeze frame is taken from it.
  await find('node-connector-right').last().click();
  await find('context-menu-item-freeze-frame').click();
  await window.getByRole('img', { name: 'Freeze frame' }).waitFor(PATIENCE);
});
