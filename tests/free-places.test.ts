import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { indexNodes } from '../src/document/node-index.ts';
import { getNodeBox } from '../src/document/places/node-size.ts';
import { boxesMeet } from '../src/document/places/points.ts';
import { picturePath } from './fixtures/pictures.ts';
import { askShell } from './kit/ask-shell.ts';
import { makeNode } from './kit/make-node.ts';
import { openProject } from './kit/open-project.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true });
const find = (testId: string) => running.application.window.getByTestId(testId);
const press = (testId: string) => find(testId).first().click();
const cardOf = (id: string) =>
  running.application.window.locator(`[data-node-id="${id}"] [data-testid="canvas-node-card"]`);

const corner = { position: { x: 12, y: 12 } };
const openMenu = (id: string) => cardOf(id).click({ ...corner, button: 'right' });

async function select(...ids: string[]) {
  for (const [index, id] of ids.entries()) {
    await cardOf(id).click({ ...corner, modifiers: index > 0 ? ['Shift'] : [] });
  }
}

const picture = (name: string) => picturePath(name, 900, 600);

/** Rows of pictures with little room between them. */
const nodes: WorkflowNode[] = ['dusk', 'night', 'dawn', 'noon', 'hills', 'lake', 'ink', 'fog'].map(
  (name, index) =>
    makeNode(name, 'Image', {
      x: (index % 4) * 425,
      y: Math.floor(index / 4) * 300,
      status: 'success',
      resultUrl: picture(name),
      resultAspectRatio: '3/2',
      ...(name === 'night' && { resultUrls: ['night', 'dawn', 'noon', 'hills'].map(picture) }),
    }),
);

async function upload() {
  const { window } = running.application;
  const choosing = window.waitForEvent('filechooser');
  await press('context-menu-item-upload');
  const files = ['fog', 'ink', 'lake'].map((name) =>
    join(running.profile.libraryDir, picture(name).replace('/library/', '')),
  );
  await (await choosing).setFiles(files);
}

const acts: Record<string, () => Promise<unknown>> = {
  async Split() {
    await openMenu('night');
    await press('context-menu-item-split');
  },
  async Group() {
    await select('dusk', 'lake', 'noon');
    await openMenu('lake');
    await press('context-menu-item-group-nodes');
  },
  async Row() {
    await select('dusk', 'hills', 'lake');
    await press('selection-align-row');
  },
  async Column() {
    await select('dusk', 'night', 'dawn');
    await press('selection-align-column');
  },
  async Grid() {
    await select('dusk', 'night', 'dawn', 'noon');
    await press('selection-align-grid');
  },
  async Upload() {
    const { x, y, width } = (await cardOf('dusk').boundingBox())!;
    await running.application.window.mouse.click(x + width + 12, y + 20, { button: 'right' });
    await upload();
  },
  async 'a recipe of the library'() {
    await press('toolbar-add');
    await press('node-library-item-reference-images-to-video');
  },
  async 'the nodes of the assistant'() {
    await press('ask-morly-button');
    const made = ['a', 'b', 'c'].map((clientRef) => ({
      clientRef,
      type: 'Image',
      position: { x: 100, y: 100 },
      prompt: 'A fox',
    }));
    const calls = JSON.stringify([[{ name: 'createNodes', input: { nodes: made } }]]);
    await find('new-agent-prompt-input').fill(`sandbox:calls ${calls}`);
    await press('new-agent-send-button');
    await press('new-agent-agree');
  },
};

test.each(Object.keys(acts))('%s: nothing that was there is covered', async (act) => {
  const { window } = running.application;
  const workflowId = randomUUID();
  await openProject(window, running.profile, { id: workflowId, title: act, nodes });
  const stored = async () => {
    await window.keyboard.press('Control+s');
    const project = await askShell(window, 'get-workflow', { workflowId });
    return project.nodes as WorkflowNode[];
  };
  const placesOf = (all: readonly WorkflowNode[]) => all.map(({ id, x, y }) => `${id} ${x} ${y}`);
  await acts[act]!();
  await expect.poll(async () => placesOf(await stored())).not.toEqual(placesOf(nodes));
  await expect.poll(() => find('coming-media').count()).toBe(0);

  const all = await stored();
  const boxes = all.map((node) => ({ id: node.id, box: getNodeBox(node, indexNodes(all)) }));
  const covered = boxes.flatMap(({ id, box }, index) =>
    boxes
      .slice(index + 1)
      .flatMap((other) => (boxesMeet(box, other.box) ? `${id} ${other.id}` : [])),
  );
  expect(covered).toEqual([]);
});
