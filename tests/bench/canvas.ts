import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { type Application, createProfile, signUp, startApplication } from '../application.ts';
import { manyPictures } from '../fixtures/canvases.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import { describeTimes, measure, print, timed } from './report.ts';

/** The same gestures on a small and on a large canvas, in one window of the real application. */
export async function benchCanvas() {
  const profile = await createProfile();
  let application: Application | undefined;
  try {
    application = await startApplication(profile);
    const { window } = application;
    await signUp(window);
    await drawPictures(profile.libraryDir, manyPictures(2000));
    for (const count of [50, 2000]) {
      await openCanvas(window, count);
      for (const gesture of ['panning', 'zooming', 'dragging']) {
        const frames = await window.evaluate<number[]>(`(${framesOf})('${gesture}')`);
        print(`${gesture} with ${count} cards, time of a frame`, describeTimes(frames));
      }
    }
    await measure('opening a project of 500 nodes with pictures', () => openCanvas(window, 500));
    await typing(window);
  } finally {
    await application?.stop();
    await profile.remove();
  }
}

async function openCanvas(window: Page, count: number) {
  const title = `${count} pictures`;
  const project = { id: randomUUID(), title, nodes: manyPictures(count), groups: [] };
  await window.evaluate(`morlavex.invoke('save-workflow', ${JSON.stringify(project)})`);
  await window.getByTestId('topbar-projects').click();
  await window.getByRole('button', { name: title, exact: true }).first().click();
  await window.locator('[data-testid="canvas-node"] img').first().waitFor();
}

/** Runs in the page: a gesture of 120 steps, and how long the page was busy in each frame. */
const framesOf = `async (gesture) => {
  const surface = document.querySelector('#canvas-background');
  const wheel = (options) =>
    surface.dispatchEvent(new WheelEvent('wheel', { bubbles: true, cancelable: true, ...options }));
  const card = document.querySelector('[data-testid="canvas-node"]');
  const pointer = (target, type, x) =>
    target.dispatchEvent(
      new PointerEvent(type, { bubbles: true, pointerId: 1, buttons: 1, clientX: x, clientY: 300 }),
    );
  const steps = {
    // To and fro, so that cards stay in sight.
    panning: (i) => wheel({ deltaX: Math.floor(i / 15) % 2 ? -40 : 40, deltaY: i % 2 ? 25 : -25 }),
    zooming: (i) => wheel({ deltaY: i < 60 ? 3 : -3, ctrlKey: true }),
    dragging: (i) => pointer(window, 'pointermove', 400 + i * 4),
  };
  if (gesture === 'dragging') pointer(card, 'pointerdown', 300);
  const busy = [];
  for (let i = 0; i < 120; i += 1) {
    steps[gesture](i);
    // From the frame's start to the first task after it: script, style, layout and paint.
    const start = await new Promise(requestAnimationFrame);
    const channel = new MessageChannel();
    const end = new Promise((done) => (channel.port1.onmessage = () => done(performance.now())));
    channel.port2.postMessage(0);
    busy.push((await end) - start);
  }
  if (gesture === 'dragging') pointer(window, 'pointerup', 900);
  return busy;
}`;

async function typing(window: Page) {
  await window.locator('[data-testid="canvas-node"]').first().click();
  const field = window.getByPlaceholder('Enter your prompt');
  await field.click();
  const { time } = await timed(() => window.keyboard.type('lantern '.repeat(20)));
  print('typing a letter into a prompt', `${(time / 160).toFixed(1)} ms`);
}
