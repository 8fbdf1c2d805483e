/*
 * Checks where new and moved cards end up on a crowded canvas. Each test opens a fresh project
 * with the same eight pictures in two rows, does one thing through the window, then saves and
 * reads the stored nodes back. `acts` holds what must find free room, and there no two boxes may
 * meet. `placings` holds what has an exact place, even on top of another card, and there the view
 * must not move either.
 */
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
const { find } = running;
const press = (testId: string) => find(testId).first().click();
const cardOf = (id: string) =>
  running.application.window.locator(`[data-node-id="${id}"] [data-testid="canvas-node-card"]`);

const corner = { position: { x: 12, y: 12 } };
const openMenu = (id: string) => cardOf(id).click({ ...corner, button: 'right' });

async function select(...ids: string[]) {
  // The first click goes without Shift and so starts a new selection; the others add to it.
  for (const [index, id] of ids.entries()) {
    await cardOf(id).click({ ...corner, modifiers: index > 0 ? ['Shift'] : [] });
  }
}

/**
 * 900 by 600 agrees with the ratio of 3/2 that the nodes state.
 */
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
  // Listening starts before the press, as the chooser may open at once.
  const choosing = window.waitForEvent('filechooser');
  await press('context-menu-item-upload');
  // Turns the library address of each picture into its path on the disk, since the chooser takes
  // files.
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
    // These three stand at (0, 0), (425, 300) and (1275, 0). A frame around them as they are would
    // take in the other five as well.
    await select('dusk', 'lake', 'noon');
    await openMenu('lake');
    await press('context-menu-item-group-nodes');
  },
  async Row() {
    await select('dusk', 'hills', 'lake');
    await press('selection-align-row');
  },
  async Column() {
    // All three are from the upper row. Stacked below dusk where it stands, they would run into
    // hills at y 300.
    await select('dusk', 'night', 'dawn');
    await press('selection-align-column');
  },
  async Grid() {
    await select('dusk', 'night', 'dawn', 'noon');
    await press('selection-align-grid');
  },
  async Upload() {
    const { x, y, width } = (await cardOf('dusk').boundingBox())!;
    // The click lands in the narrow gap between dusk and night, where three pictures have no room.
    await running.application.window.mouse.click(x + width + 12, y + 20, { button: 'right' });
    await upload();
  },
  async 'the + of a card'() {
    await select('dawn');
    await running.application.window
      .locator('[data-node-id="dawn"] [data-testid="node-connector-right"]')
      .click();
    await press('context-menu-item-image-node');
  },
  async 'a picture of the history'() {
    await press('toolbar-history');
    await press('history-item');
  },
  async 'a picture that is dropped half over a card'() {
    await press('toolbar-history');
    const { x, y, width } = (await cardOf('noon').boundingBox())!;
    // Right of noon the row ends, so the pointer is over free canvas, yet a card centred on it
    // would still reach over noon.
    const targetPosition = { x: x + width + 40, y: y + 60 };
    await find('history-item').first().dragTo(find('canvas-background'), { targetPosition });
    await press('history-close');
  },
  async 'a recipe of the library'() {
    await press('toolbar-add');
    await press('node-library-item-reference-images-to-video');
  },
  async 'the nodes of the assistant'() {
    await press('ask-morly-button');
    // All three ask for the same place, which lies on dusk as well. They have to be kept apart
    // from each other and from the cards that are there.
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

async function open(title: string) {
  const { window } = running.application;
  // A new id for each project keeps the cards of one test out of the next.
  const workflowId = randomUUID();
  await openProject(window, running.profile, { id: workflowId, title, nodes });
  return async () => {
    // Saves before each reading, because the shell answers with the stored project and not with
    // what the window holds.
    await window.keyboard.press('Control+s');
    const project = await askShell(window, 'get-workflow', { workflowId });
    return project.nodes as WorkflowNode[];
  };
}

test.each(Object.keys(acts))('%s: nothing that was there is covered', async (act) => {
  const stored = await open(act);
  const placesOf = (all: readonly WorkflowNode[]) => all.map(({ id, x, y }) => `${id} ${x} ${y}`);
  await acts[act]!();
  // Waits for a card to be added, removed or moved. Without this the check could pass on the
  // untouched rows.
  await expect.poll(async () => placesOf(await stored())).not.toEqual(placesOf(nodes));
  // Media still on its way could change the cards after they were read.
  await expect.poll(() => find('coming-media').count()).toBe(0);

  const all = await stored();
  const boxes = all.map((node) => ({ id: node.id, box: getNodeBox(node, indexNodes(all)) }));
  // Compares each pair once, as every box meets only those after it: nine cards make 36 pairs. The
  // ids in the list name the culprits when the test fails.
  const covered = boxes.flatMap(({ id, box }, index) =>
    boxes
      .slice(index + 1)
      .flatMap((other) => (boxesMeet(box, other.box) ? `${id} ${other.id}` : [])),
  );
  expect(covered).toEqual([]);
});

const view = () => running.application.window.locator('[data-canvas-world]').getAttribute('style');

/** Whoever does these things expects the new card at a place, whatever is there. */
const placings: Record<string, () => Promise<{ x: number; y: number }>> = {
  async Duplicate() {
    await select('night');
    await running.application.window.keyboard.press('Control+d');
    // Night stands at (425, 0), and the copy goes 20 to the right and 20 down, though that covers
    // the original.
    return { x: 425 + 20, y: 20 };
  },
  async 'Paste, with the pointer on another card'() {
    const { keyboard, mouse } = running.application.window;
    await select('dusk');
    await keyboard.press('Control+c');
    const { x, y, width, height } = (await cardOf('ink').boundingBox())!;
    await mouse.move(x + width / 2 + 10, y + height / 2);
    await keyboard.press('Control+v');
    // Ink is the seventh picture, at (850, 300). The pointer is 10 pixels right of its middle,
    // which makes 20 on the canvas, as the view shows it at half size.
    return { x: 2 * 425 + 20, y: 300 };
  },
  async 'a double click'() {
    const { mouse } = running.application.window;
    const { x, y, height } = (await cardOf('lake').boundingBox())!;
    await mouse.dblclick(x + 85, y + height + 80);
    await press('context-menu-item-image');
    // Lake starts at (425, 300) and is 243 high. The 80 pixels below it are 160 on the canvas, and
    // the card begins 100 above the pointer: 603. Across, 85 pixels are 170, half a card, which
    // brings its left edge back to 425.
    return { x: 425, y: 300 + 243 + 160 - 100 };
  },
};

test.each(Object.keys(placings))(
  '%s: the new card stays there, and so does the view',
  async (act) => {
    const stored = await open(act);
    const before = await view();
    const place = await placings[act]!();
    await expect.poll(async () => (await stored()).length).toBe(nodes.length + 1);
    // Relies on the new node being stored last.
    const added = (await stored()).at(-1)!;
    // Adds up both distances and leaves a little room for rounding: 1 across and 2 down pass, 2
    // and 2 do not.
    expect(Math.abs(added.x - place.x) + Math.abs(added.y - place.y)).toBeLessThan(4);
    expect(await view()).toBe(before);
  },
);

test('a picture of the history goes where there is room in sight, and the view stays', async () => {
  const stored = await open('In sight');
  const before = await view();
  await acts['a picture of the history']!();
  await expect.poll(async () => (await stored()).length).toBe(nodes.length + 1);
  // The same act is checked for overlaps above. Here the point is that room is found without
  // moving or zooming the canvas, which would change this style.
  expect(await view()).toBe(before);
});
