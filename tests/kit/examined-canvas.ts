/*
 * Builds a canvas of prepared nodes, opens it in the window of a running application and brings
 * some nodes into other states. The table of nodes becomes a list once, when the module is loaded,
 * and its keys stay the ids by which the returned functions find a card. `openCanvas` has to be
 * awaited first, since the others act on cards in the window. After it, generations run through a
 * node's own panel, with a fault set up at the gateway where one is to fail or stall.
 */
import type { Locator } from 'playwright-core';
import type { NodePatch, NodeType, WorkflowNode } from '../../shared/workflow-node.ts';
import { drawClips } from '../fixtures/draw-clips.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import { clipPath, picturePath, soundPath } from '../fixtures/pictures.ts';
import { askShell } from './ask-shell.ts';
import type { Places } from './examine-places.ts';
import { makeNode } from './make-node.ts';

const picture = (name: string): NodePatch => ({
  status: 'success',
  resultUrl: picturePath(name, 900, 600),
  resultAspectRatio: '3/2',
});

/**
 * Other entries and the functions below refer to these keys, so a renamed node has to be renamed
 * there too. The order of the entries sets their places on the canvas.
 */
const shown: Record<string, [NodeType, NodePatch?]> = {
  text: ['Text'],
  written: ['Text', { textMode: 'editing', prompt: 'Lanterns on the lake' }],
  lost: ['Image', picture('missing')],
  image: ['Image'],
  several: [
    'Image',
    { ...picture('dusk'), resultUrls: ['dusk', 'dawn'].map((name) => picturePath(name, 900, 600)) },
  ],
  uploaded: ['Image', { ...picture('noon'), isUploadedAsset: true }],
  video: ['Video', { parentIds: ['several', 'uploaded'] }],
  clip: ['Video', { status: 'success', resultUrl: clipPath('lake', 640, 360) }],
  still: [
    'Image',
    {
      parentIds: ['clip'],
      selectedVideoFrameUrl: picturePath('lake', 640, 360),
      selectedVideoFrameTime: 1,
      selectedVideoFrameSourceNodeId: 'clip',
    },
  ],
  silent: ['Audio'],
  sound: ['Audio', { status: 'success', resultUrl: soundPath('rain'), title: 'Rain' }],
  made: ['Image', { prompt: 'A fox' }],
  failed: ['Image', { prompt: 'A fox' }],
  'failed again': ['Image', { ...picture('night'), prompt: 'A fox' }],
  running: ['Image', { prompt: 'A fox' }],
  'running again': ['Image', { ...picture('hills'), prompt: 'A fox' }],
  queued: ['Image', { prompt: 'A fox' }],
  fed: ['Image', { parentIds: ['several', 'uploaded', 'written'] }],
  first: ['Text', { groupId: 'pair' }],
  second: ['Text', { groupId: 'pair' }],
  style: ['Style', { ...picture('ink'), title: 'Ink' }],
};

/**
 * Fills columns of three from top to bottom: `several` has index 4, so it stands at x = 1 * 500
 * and y = 1 * 420. The fields come last and would win over this place.
 */
const nodes: WorkflowNode[] = Object.entries(shown).map(([id, [type, fields]], index) =>
  makeNode(id, type, { x: Math.floor(index / 3) * 500, y: (index % 3) * 420, ...fields }),
);

const corner = { position: { x: 40, y: 30 } };

/** Creates a canvas with a node of each kind, with functions that open their menus and panels. */
export function examinedCanvas({ running, press, key, open }: Places) {
  const nodeOf = (id: string) =>
    running.application.window.locator(`[data-testid="canvas-node"][data-node-id="${id}"]`);
  const cardOf = (id: string) => nodeOf(id).getByTestId('canvas-node-card');
  const select = (id: string) => cardOf(id).click(corner);
  const openMenu = (id: string) => cardOf(id).click({ ...corner, button: 'right' });
  const view = (id: string) => cardOf(id).dblclick(corner);

  const inPanel =
    (id: string, ...testIds: string[]) =>
    async () => {
      await select(id);
      await open('node-controls', ...testIds)();
    };

  /** Saves the canvas and opens it. */
  async function openCanvas() {
    const { window } = running.application;
    // Read at each call, because a profile can get another library folder later, as in
    // `installApplication`.
    const { libraryDir } = running.profile;
    await drawPictures(libraryDir, nodes);
    await drawClips(libraryDir, nodes);
    const groups = [{ id: 'pair', label: 'A pair', nodeIds: ['first', 'second'] }];
    const project = { title: 'Lanterns', nodes, groups, viewport: { x: 60, y: 80, zoom: 0.4 } };
    await askShell(window, 'save-workflow', project);
    await press('topbar-projects');
    // The name matches in part, and a click on several matches would throw, hence the first.
    await window.getByRole('button', { name: 'Lanterns' }).first().click();
    await nodeOf('text').waitFor();
  }

  // The fault is set up before the press, as it has to be there when the request arrives. The
  // outcome is awaited before the panel is left, so that callers can run one node after the other.
  async function generate(id: string, outcome: (card: Locator) => Locator, fault?: object) {
    if (fault) {
      const body = JSON.stringify({ route: 'POST /v1/images/generations', ...fault });
      await fetch(`${running.profile.gateway.url}/sandbox/faults`, { method: 'POST', body });
    }
    await inPanel(id, 'node-generate-button', 'node-controls')();
    await outcome(nodeOf(id)).waitFor();
    await key('Escape');
    await key('Escape');
  }

  const makePicture = () => generate('made', (card) => card.getByAltText('Generated'));

  /** Lets two of the other nodes fail, two run forever, and one wait in the queue. */
  async function generateOthers() {
    // The second node of each pair has a picture already, so the state appears both with and
    // without an earlier result.
    for (const id of ['failed', 'failed again']) {
      const refusal = { status: 400, message: 'The prompt was refused.' };
      await generate(id, (card) => card.getByTestId('node-status').getByText('Failed'), refusal);
    }
    for (const id of ['running', 'running again']) {
      await generate(id, (card) => card.getByTestId('generation-loader'), { stall: true });
    }
    // Pressed last, while the two stalled runs still go on, so that this one has to wait.
    await nodeOf('queued').getByTestId('node-queue-button').click();
  }

  return { nodeOf, select, openMenu, view, inPanel, openCanvas, makePicture, generateOthers };
}
