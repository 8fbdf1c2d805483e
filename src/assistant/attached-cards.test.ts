/*
 * Runs `placeUsedAttachments` on the canvas store and checks how three attached photos are laid
 * out. View and upload are mocked, so positions come from a fixed visible area and no file is
 * needed.
 */
import { expect, test, vi } from 'vitest';
import { makeNode } from '../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { canvas } from '../document/store.ts';
import { placeUsedAttachments } from './attached-cards.ts';

vi.mock('../canvas/surface/surface-element.ts', () => ({
  visibleArea: () => ({ left: 0, top: 0, right: 1400, bottom: 800 }),
  middleOfView: () => ({ x: 700, y: 400 }),
}));
vi.mock('../canvas/view/focus.ts', () => ({ revealNewNodes: vi.fn() }));
vi.mock('../generation/uploaded-nodes.ts', () => ({
  createUploadedNode: async () =>
    makeNode('', 'Image', { resultUrl: '/a', resultAspectRatio: '1' }),
}));

const names = ['dog', 'cat', 'hen'];

test.each([
  { users: ['film', 'film', 'film'], stand: 'in a column beside the only card that uses them' },
  { users: ['one', 'two', 'three'], stand: 'in a row where each gets a card of its own' },
])('attached photos stand $stand', async ({ users }) => {
  canvas.open({ ...EMPTY_DOCUMENT, nodes: users.map((id) => makeNode(id, 'Image')) });
  // Pairs each photo with the user at the same place. Three times `film` makes one distinct
  // target, while `one`, `two`, `three` make three, and this count decides the arrangement.
  const connections = names.map((nodeId, place) => ({
    source: { nodeId },
    target: { nodeId: users[place] },
  }));
  await placeUsedAttachments(
    { toolName: 'connectNodes', input: { connections }, step: 0 },
    names.map((id) => ({ id, name: id, imageUrls: [`/${id}.png`], previewKind: 'image' }) as never),
    { target: canvas.getState() as never, runId: 'run', latestIds: [] },
  );
  // The mocked upload gives nodes an empty id; they are found here because placing gives them the
  // ids of their attachments.
  const photos = canvas.getNodes(names);
  const [across, down] = [photos.map(({ x }) => x), photos.map(({ y }) => y)];
  const [along, level] = users[0] === users[1] ? [down, across] : [across, down];
  expect(new Set(level).size).toBe(1);
  expect(along).toEqual(along.toSorted((a, b) => a - b));
  // Equal positions would also pass as sorted, so they must differ too.
  expect(new Set(along).size).toBe(names.length);
});
