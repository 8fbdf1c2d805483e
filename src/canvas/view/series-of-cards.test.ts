/*
 * Adds cards in series through the real placement code and checks where they end up: in reading
 * order, on straight lines and without overlaps. The window is simulated, so each test first sets
 * its size and then opens a document with a viewport. The ways of adding share one signature,
 * which lets the same checks run over all of them, and later tests reuse the toolbar's. The canvas
 * store is shared by the tests, so each case has to open its own document before it adds anything.
 */
import { expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { createRandom } from '../../../tests/kit/random.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { createBlankNode } from '../../document/node-factory.ts';
import { getNodeBox, getNodeBoxes } from '../../document/places/node-size.ts';
import { findNewestInSight, placeNearby } from '../../document/places/place-nodes.ts';
import { boxesMeet } from '../../document/places/points.ts';
import { inReadingOrder } from '../../document/places/reading-order.ts';
import { canvas } from '../../document/store.ts';
import { applyCanvasTransactionWithPlacement } from '../../document/transactions/placement.ts';
import { CAPABILITIES } from '../../document/transactions/testing.ts';
import { NODE_LIBRARY_ENTRIES } from '../../workspace/node-library/entries.ts';
import { placeRecipe } from '../../workspace/node-library/place-recipe.ts';
import { addNode } from '../actions/add-node.ts';
import { inRowsInSight } from '../uploads/arrangements.ts';
import { inFreeSight, putOnCanvas, whatIsSeen } from './put-on-canvas.ts';

/** The window, with the toolbar on the left. */
const room = vi.hoisted(() => {
  // The tests change this one object in place, and the area is computed from it at each call. It
  // is hoisted because the mock factories below run before the rest of the module.
  const measured = { width: 0, height: 0 };
  const visible = () => ({ left: 64, top: 48, right: measured.width, bottom: measured.height });
  return { measured, visible };
});
vi.mock('../surface/surface-element.ts', async (original) => ({
  ...(await original<object>()),
  visibleArea: room.visible,
  // The middle has to agree with the area above: at 1366 by 700 it is (715, 374).
  middleOfView: () => ({ x: (64 + room.measured.width) / 2, y: (48 + room.measured.height) / 2 }),
  measureRoom: () => ({ surface: room.visible(), overlays: [], visible: room.visible() }),
}));
// Without motion, flyTo sets the view at once, so the next card is placed from the final view and
// no timers have to run.
vi.mock('../../ui/less-motion.ts', () => ({ wantsLessMotion: () => true }));
vi.mock('../../analytics/report.ts', () => ({ report: vi.fn() }));

const photo = (id: string, x: number, y: number) =>
  makeNode(id, 'Image', { x, y, resultUrl: '/a', resultAspectRatio: '3/2', status: 'success' });
/**
 * Fills row by row. With 5 columns, number 7 is in column 2 of row 1, at x = 2 * 413 - 1000 = -174
 * and y = 300 - 600 = -300.
 */
const grid = (name: string, columns: number, count: number) =>
  Array.from({ length: count }, (_, i) =>
    photo(`${name}${i}`, (i % columns) * 413 - 1000, Math.floor(i / columns) * 300 - 600),
  );
const boards = { empty: [], full: grid('wall', 5, 20) };

/** What adds the picture with this number. */
const ways: Record<string, (place: number, made: readonly WorkflowNode[]) => void> = {
  'by the toolbar': () =>
    putOnCanvas({ kind: 'add', nodes: inFreeSight([createBlankNode('Image', 0, 0)]) }),
  'by upload': (place) =>
    putOnCanvas({ kind: 'add', nodes: inRowsInSight()([photo(`upload${place}`, 0, 0)]) }),
  'by the assistant'(place, made) {
    // The position is only a start. The anchor is the picture made last, and there is none in the
    // first round.
    const node = { clientRef: `${place}`, type: 'Image', position: { x: 0, y: 0 } };
    const result = applyCanvasTransactionWithPlacement({
      transaction: { operations: [{ type: 'createNodes', nodes: [node] }] },
      document: canvas.getDocument(),
      callId: `${place}`,
      capabilities: CAPABILITIES,
      agentPlacement: { anchorNodeId: made.at(-1)?.id, sight: whatIsSeen() },
    });
    if (result.ok) canvas.editForAgent(result.changes);
  },
  'from one photo': () => addNode('Image').run({ nodeIds: ['photo0'], side: 'right' } as never),
  'from six photos': (place) =>
    addNode('Image').run({ nodeIds: [`photo${place}`], side: 'right' } as never),
};

/**
 * Two boards, two window sizes and three zooms make 12 layouts for each way.
 */
const layouts = Object.keys(boards).flatMap((board) =>
  [
    [1366, 700],
    [2560, 1440],
  ].flatMap(([width, height]) =>
    [0.4, 1, 2].map((zoom) => ({ board: board as keyof typeof boards, width, height, zoom })),
  ),
);

test.each(Object.keys(ways))(
  'six pictures that are made one after another %s stand in their order, on straight lines',
  (way) => {
    for (const { board, width, height, zoom } of layouts) {
      Object.assign(room.measured, { width, height });
      const photos = grid('photo', 3, way === 'from one photo' ? 1 : 6);
      const given = way.startsWith('from') ? photos : [];
      // Both grids begin at the same point, so a wall card gives way where a given photo stands.
      // Six photos replace 6 of the 20 wall cards. Without given photos, every() is true and all
      // cards stay.
      const others = boards[board].filter(({ x, y }) => given.every((p) => p.x !== x || p.y !== y));
      const nodes = [...others, ...given];
      canvas.open({ ...EMPTY_DOCUMENT, nodes, viewport: { x: width! / 2, y: height! / 2, zoom } });
      // New nodes are expected at the end of the list, so whatever follows the opening ones has
      // been made here, in the order of its making.
      const made = () => canvas.getState().nodes.slice(nodes.length);
      for (let place = 0; place < 6; place += 1) {
        ways[way]!(place, made());
        const patch = { status: 'success', resultUrl: '/a', resultAspectRatio: '1/1' } as const;
        // Each picture gets its square result before the next one is added, so the next has to be
        // placed beside the finished card, not the blank one.
        canvas.changeWithoutUndo({ kind: 'patch', id: made().at(-1)!.id, patch });
      }
      const layout = `${board} board, ${width} pixels wide, at ${zoom}`;
      expect(inReadingOrder(made()), layout).toEqual(made());
      const boxes = getNodeBoxes(canvas.getState().nodes).slice(nodes.length);
      // Any two cards either share their top edge or lie entirely above or below each other. A
      // card that is shifted by a few pixels within a line fails this.
      const isStraight = boxes.every((a) =>
        boxes.every((b) => a.top === b.top || a.bottom < b.top || b.bottom < a.top),
      );
      expect(isStraight, layout).toBe(true);
      const all = getNodeBoxes(canvas.getState().nodes);
      // A box is told from the others by identity, so both calls must return the same box objects
      // for unchanged nodes. Otherwise each box would be compared with itself.
      expect(
        boxes.filter((box) => all.some((other) => other !== box && boxesMeet(box, other))),
        layout,
      ).toEqual([]);
    }
  },
);

test('whoever has moved on finds the next card where they look, though the last one is still half seen', () => {
  Object.assign(room.measured, { width: 1366, height: 700 });
  canvas.open({ ...EMPTY_DOCUMENT, viewport: { x: 0, y: 0, zoom: 1 } });
  const add = () => ways['by the toolbar']!(0, []);
  add();
  const [first] = canvas.getState().nodes;
  // Puts the first card's left edge at 1300 on the screen, so only 66 pixels of the window's 1366
  // are left for it.
  const viewport = { x: 1300 - first!.x, y: 0, zoom: 1 };
  canvas.edit({ kind: 'viewport', viewport });
  add();
  // An unchanged view shows that the second card found its place in sight. Beside the first one,
  // the view would have had to follow it.
  expect(canvas.getState().viewport).toEqual(viewport);
});

test.each([
  ['beside the open assistant', 926, 700],
  ['in a large window', 1920, 1080],
])('%s, the lines of a series are equally long', (_, width, height) => {
  Object.assign(room.measured, { width, height });
  canvas.open({ ...EMPTY_DOCUMENT, viewport: { x: 0, y: 0, zoom: 1 } });
  for (let place = 0; place < 6; place += 1) ways['by the toolbar']!(place, []);
  // Cards with the same y form a line, so six cards must give three lines of two.
  const lines = Object.values(Object.groupBy(canvas.getState().nodes, ({ y }) => y));
  expect(lines.map((line) => line!.length)).toEqual([2, 2, 2]);
});

test('where people have laid out cards themselves, new ones go on in order, on a line with them or below', () => {
  // The seed is also the number of photos, from 1 to 40, and it is the message of each check, so a
  // failure names its case.
  for (let seed = 1; seed <= 40; seed += 1) {
    const { between, pick } = createRandom(seed);
    Object.assign(
      room.measured,
      pick([
        { width: 1366, height: 700 },
        { width: 1920, height: 1080 },
      ]),
    );
    const photos: WorkflowNode[] = [];
    for (let i = 0; i < seed; i += 1) {
      const [x, y] = [between(0, 4000), between(0, 2500)].map(Math.round);
      // Each photo is placed around the earlier ones, so none overlap at the start and any overlap
      // found at the end comes from the added cards.
      photos.push(...placeNearby([photo(`photo${i}`, x!, y!)], photos));
    }
    const { x, y } = pick(photos);
    const zoom = pick([0.4, 0.7, 1, 2]);
    // Whatever the zoom, the chosen photo's corner lands at (500, 300) on the screen, which is
    // inside both windows. So there is a card in sight to go on from.
    const viewport = { x: 500 - x * zoom, y: 300 - y * zoom, zoom };
    canvas.open({ ...EMPTY_DOCUMENT, nodes: photos, viewport });
    const heads: WorkflowNode[] = [];
    for (let place = 0; place < 4; place += 1) {
      // This has to be asked before the step, since the added card would itself become the newest
      // one.
      const last = findNewestInSight(canvas.getState().nodes, whatIsSeen())!;
      if (pick([true, false])) ways['by the toolbar']!(place, []);
      else placeRecipe(pick(NODE_LIBRARY_ENTRIES));
      const { nodes } = canvas.getState();
      const head = nodes.at(-1)!;
      const [before, box] = [last, head].map((node) => getNodeBox(node, canvas.getNodeIndex()));
      expect(box!.top === before!.top || box!.top > before!.bottom, `${seed}`).toBe(true);
      heads.push(head);
    }
    expect(inReadingOrder(heads), `${seed}`).toEqual(heads);
    const boxes = getNodeBoxes(canvas.getState().nodes);
    // Compares all cards on the canvas, so it also covers the nodes of a recipe that are not among
    // the heads.
    const covering = boxes.filter((a) => boxes.some((b) => a !== b && boxesMeet(a, b)));
    expect(covering, `${seed}`).toEqual([]);
  }
});
