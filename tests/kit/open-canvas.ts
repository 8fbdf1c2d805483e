import type { BrowserContextOptions } from 'playwright-core';
import { afterAll } from 'vitest';
import type { Viewport, WorkflowNode } from '../../shared/workflow-node.ts';
import type { Canvas } from '../../src/document/store.ts';
import { openPage } from './browser.ts';
import { serveCanvasPage } from './canvas-page.ts';
import { removeBlur } from './plain-drawing.ts';

declare global {
  /** The canvas of the page, for functions that run there. */
  const canvas: Canvas;
}

/**
 * Opens a browser with only the canvas for the tests of a file. It shows a prepared one, for example
 * `canvas=inputs&view=20,40,0.5`.
 */
export async function openCanvas(
  query: string,
  { initScript = '', ...options }: BrowserContextOptions & { initScript?: string } = {},
) {
  const server = await serveCanvasPage();
  const { page, close } = await openPage(server, {
    viewport: { width: 1200, height: 800 },
    reducedMotion: 'reduce',
    ...options,
  });
  afterAll(close);
  await removeBlur(page);
  await page.addInitScript(initScript);

  async function open(wanted: string) {
    await page.goto(`${server.url}?${wanted}`);
    await page.getByTestId('canvas-background').waitFor();
    await page.evaluate('prepared = canvas.getDocument()');
  }
  await open(query);

  const card = (id: string) => page.locator(`[data-testid=canvas-node][data-node-id="${id}"]`);

  return {
    page,
    open,
    /** Restores the prepared canvas, which is much faster than loading the page again. */
    async reset() {
      await page.keyboard.press('Escape');
      await page.evaluate('canvas.open(prepared)');
      // A menu that is still fading out could be mistaken for the next one.
      await page.waitForFunction('!document.querySelector("[role=menu]")');
    },

    card,
    isPaused: (id: string) =>
      card(id)
        .locator('video, audio')
        .evaluate((media: { paused?: boolean }) => media.paused),

    nodes: () => page.evaluate(() => canvas.getState().nodes as WorkflowNode[]),
    node: (id: string) => page.evaluate((nodeId) => canvas.getNode(nodeId), id),
    selected: () => page.evaluate(() => canvas.getState().selectedNodeIds),
    view: () => page.evaluate(() => canvas.getState().viewport as Viewport),

    select: (...ids: string[]) => page.evaluate((chosen) => canvas.select(chosen), ids),
    add: (...nodes: WorkflowNode[]) =>
      page.evaluate((added) => canvas.edit({ kind: 'add', nodes: added }), nodes),
    patch: (id: string, fields: Partial<WorkflowNode>) =>
      page.evaluate(([nodeId, to]) => canvas.edit({ kind: 'patch', id: nodeId, patch: to }), [
        id,
        fields,
      ] as const),
    /** Changes a card as its generation does: undo doesn't take it back. */
    patchWithoutUndo: (id: string, fields: Partial<WorkflowNode>) =>
      page.evaluate(
        ([nodeId, to]) => canvas.changeWithoutUndo({ kind: 'patch', id: nodeId, patch: to }),
        [id, fields] as const,
      ),
    setView: (viewport: Viewport) =>
      page.evaluate((next) => canvas.edit({ kind: 'viewport', viewport: next }), viewport),
    /** What has changed on the canvas is drawn after this. */
    drawn: () =>
      page.evaluate(
        'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))',
      ),

    async press(...keys: string[]) {
      for (const key of keys) await page.keyboard.press(key);
    },
  };
}
