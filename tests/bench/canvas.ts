import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Viewport, WorkflowNode } from '../../shared/workflow-node.ts';
import { manyPictures } from '../fixtures/canvases.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import { type Application, createProfile, signUp, startApplication } from '../kit/application.ts';
import { askShell } from '../kit/ask-shell.ts';
import { traceFrames } from './frames.ts';
import { meanAndWorst, measure, print, timed } from './report.ts';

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
      for (const { viewport, gestures } of views) {
        await openCanvas(window, count, { viewport });
        for (const [name, gesture] of Object.entries(gestures)) {
          await untilAtRest(window);
          const frames = await traceFrames(window, gesture);
          print(`${name} with ${count} cards, work for a frame`, meanAndWorst(frames));
        }
      }
    }
    await measure('opening a project of 500 nodes with pictures', () => openCanvas(window, 500));
    await typing(window);
  } finally {
    await application?.stop();
    await profile.remove();
  }
}

let opened = 0;

export async function openCanvas(
  window: Page,
  count: number,
  {
    id = randomUUID(),
    nodes = manyPictures(count),
    viewport,
  }: { id?: string; nodes?: WorkflowNode[]; viewport?: Viewport } = {},
) {
  opened += 1;
  // Told from the canvas before it, which may show as many.
  const title = `${count} pictures, canvas ${opened}`;
  const project = { id, title, nodes, groups: [], viewport };
  await askShell(window, 'save-workflow', project);
  // A connection that was let go over the canvas asks what to add there.
  await window.keyboard.press('Escape');
  await window.getByTestId('topbar-projects').click();
  await window.getByRole('button', { name: title, exact: true }).first().click();
  // The canvas before it shows pictures as well.
  await window.getByTestId('topbar-title').filter({ hasText: title }).waitFor();
  await window.locator('[data-testid="canvas"][aria-busy="false"]').waitFor();
  await window.locator('[data-testid="canvas-node"] img').first().waitFor();
}

/** Until every card that comes with the view is there, and its picture too. */
async function untilAtRest(window: Page) {
  const countOf = `document.querySelectorAll('[data-testid="canvas-node"], [data-loaded]').length`;
  for (let last = 0; ; ) {
    const now = await window.evaluate<number>(countOf);
    if (now === last) return;
    last = now;
    await pause(1000);
  }
}

/** What happens in each frame of a gesture, from near and from where one sees hundreds of cards. */
export const views = [
  {
    viewport: { x: 0, y: 0, zoom: 1 },
    gestures: {
      // To and fro, so that cards stay in sight.
      panning:
        '(i) => wheel({ deltaX: Math.floor(i / 15) % 2 ? -40 : 40, deltaY: i % 2 ? 25 : -25 })',
      zooming: '(i) => wheel({ deltaY: i < 60 ? 3 : -3, ctrlKey: true })',
      'dragging a card': `drag('[data-testid="canvas-node"]', 4, 0)`,
    },
  },
  {
    viewport: { x: 100, y: 100, zoom: 0.1 },
    gestures: {
      'drawing a selection box': `drag('#canvas-background', 11, 7)`,
      'connecting what it holds': `drag('[data-testid="selection-connector-right"]', -10, -3)`,
    },
  },
];

async function typing(window: Page) {
  await window.locator('[data-testid="canvas-node"]').first().click();
  const field = window.getByPlaceholder('Enter your prompt');
  await field.click();
  const { time } = await timed(() => window.keyboard.type('lantern '.repeat(20)));
  print('typing a letter into a prompt', `${(time / 160).toFixed(1)} ms`);
}
