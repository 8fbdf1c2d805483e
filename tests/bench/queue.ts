/*
 * Measures how long the page of the real application is blocked when one click queues a thousand
 * nodes and another cancels them. The gateway is first told to stall image requests, so that the
 * jobs are still waiting when the cancel button is clicked. Each click goes through report, which
 * starts an observer, clicks, waits three seconds and reads the longest task.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { manyPictures } from '../fixtures/canvases.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import { type Application, createProfile, signUp, startApplication } from '../kit/application.ts';
import { openCanvas } from './canvas.ts';
import { milliseconds, print } from './report.ts';

/** Queues a whole canvas with one press, and lets it go again. */
export async function benchQueue() {
  const profile = await createProfile();
  let application: Application | undefined;
  try {
    application = await startApplication(profile);
    const { window } = application;
    await signUp(window);
    await drawPictures(profile.libraryDir, manyPictures(40));
    await fetch(`${profile.gateway.url}/sandbox/faults`, {
      method: 'POST',
      body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true, times: 1000 }),
    });
    const nodes = manyPictures(1000).map((node) => ({
      ...node,
      prompt: 'A lantern on the lake',
      parentIds: [],
    }));
    await openCanvas(window, nodes.length, { nodes });
    await window.keyboard.press('Control+A');
    await window.getByTestId('canvas-node').first().click({ button: 'right' });
    await report(window, 'generating 1,000 nodes at once', 'context-menu-item-generate');
    await window.getByTestId('queue-history-button').click();
    await report(window, 'cancelling them all', 'queue-cancel-button');
  } finally {
    // It would ask whether to wait for what is being made.
    await application?.stop('SIGKILL');
    await profile.remove();
  }
}

/** The longest time for which the page answered nobody after a press. */
async function report(window: Page, what: string, testId: string) {
  // The observer has to run before the click, or it could miss the work that follows at once.
  // Starting it again also empties the list, so the cancelling does not count tasks of the
  // generating.
  await window.evaluate(`(${watchTasks})()`);
  await window.getByTestId(testId).click();
  await pause(3000);
  const tasks = await window.evaluate<number[]>('longTasks');
  // Browsers report only tasks of more than 50 ms. If there were none, the 0 gives "0.0 ms"
  // instead of minus infinity.
  print(`${what}, longest task`, milliseconds(Math.max(0, ...tasks)));
}

const watchTasks = `() => {
  globalThis.longTasks = [];
  globalThis.taskObserver?.disconnect();
  globalThis.taskObserver = new PerformanceObserver((list) =>
    longTasks.push(...list.getEntries().map(({ duration }) => duration)),
  );
  taskObserver.observe({ type: 'longtask' });
}`;
