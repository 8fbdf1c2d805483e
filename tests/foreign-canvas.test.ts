/*
 * Checks that a bad project cannot lock anybody out. The first test sends made-up nodes through
 * `readDocument` into a bare canvas page and visits each card that is left. The second starts the
 * whole application on a profile of its own, makes drawing any card throw, and looks for the way
 * to an empty canvas.
 */
import { expect, onTestFinished, test } from 'vitest';
import { readDocument } from '../src/document/files/read-document.ts';
import { nonsense } from './fixtures/nonsense.ts';
import { createProfile, startApplication } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';

const { page } = await openCanvas('canvas=empty', { viewport: { width: 1400, height: 1000 } });

/** Brings every node into sight and selects it, so that its panel opens too. */
const visitNodes = `(async () => {
  const frame = () => new Promise(requestAnimationFrame);
  const isThere = (id) => document.querySelector('[data-node-id="' + CSS.escape(id) + '"]');
  const missing = [];
  for (const { id, x, y } of canvas.getDocument().nodes) {
    canvas.edit({ kind: 'viewport', viewport: { x: 100 - x, y: 100 - y, zoom: 1 } });
    canvas.select([id]);
    await frame();
    for (let tries = 0; tries < 60 && !isThere(id); tries += 1) await frame();
    if (!isThere(id)) missing.push(id);
  }
  return missing;
})()`;

test('a project full of nonsense opens, and shows every card and its panel', async () => {
  const troubles: string[] = [];
  page.on('pageerror', (error) => troubles.push(error.message));
  const project = readDocument({ title: 'Trap', nodes: nonsense(16) });
  // If reading dropped nearly all nodes, the visit below would find nothing missing and prove
  // nothing.
  expect(project.nodes.length).toBeGreaterThan(60);
  await page.evaluate((sent) => canvas.open(sent), project);
  expect(await page.evaluate(visitNodes)).toEqual([]);
  expect(troubles).toEqual([]);
});

test('a project that fails the window at every start leaves a way to an empty canvas', async () => {
  const profile = await createProfile({ isSignedIn: true });
  onTestFinished(profile.remove);
  const application = await startApplication(profile);
  // Vitest runs these hooks in reverse order, so the application is gone before its profile is
  // removed.
  onTestFinished(() => application.stop('SIGKILL'));
  const { window } = application;
  await window.getByTestId('canvas').waitFor();
  const project = { title: 'Trap', nodes: [makeNode('a', 'Text', { prompt: 'trap' })] };
  await askShell(window, 'save-workflow', project);
  // Stands for a fault of the cards that nobody knows yet.
  await window.addInitScript(`{
    const { setAttribute } = Element.prototype;
    Element.prototype.setAttribute = function (name, value) {
      if (value === 'canvas-node') throw new Error('A fault');
      return setAttribute.call(this, name, value);
    };
  }`);
  // The timer lets `evaluate` return before the page it runs in goes away.
  await window.evaluate('setTimeout(() => location.reload())');
  const wayOut = window.getByTestId('start-empty');
  await wayOut.waitFor();
  // The wait for `load` begins before the click, so that the event cannot be missed. The init
  // script runs again in the reloaded page, so the fault is back and the way out must show once
  // more.
  await Promise.all([window.waitForEvent('load'), window.getByTestId('reload-window').click()]);
  await wayOut.click();
  // The fault is still in place, but an empty canvas has no card to set it off.
  await window.getByTestId('empty-hint').waitFor();
});
