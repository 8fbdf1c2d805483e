/*
 * Drives a canvas store through its public methods and reads the outcome back from its state. Each
 * test builds its own canvas with `canvasWith`, so no undo history passes from one to the next.
 * Person edits, agent edits, results and silent corrections all end in the same commit but treat
 * the history and the version differently, and the tests pin down those differences. The order of
 * calls matters in them, since undo and redo depend on what came in between.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { createCanvas } from './store.ts';

const node = (id: string, fields: Partial<WorkflowNode> = {}) => makeNode(id, 'Image', fields);

function canvasWith(...nodes: WorkflowNode[]) {
  const canvas = createCanvas();
  // The add is an ordinary edit and so an undo step of its own: one undo too many in a test
  // empties the canvas.
  canvas.edit({ kind: 'add', nodes });
  return canvas;
}

test('as many undos as edits bring back the first canvas, and redos the last', () => {
  const canvas = canvasWith(node('a'), node('b', { parentIds: ['a'] }), node('c'));
  const first = canvas.getDocument();
  canvas.edit({ kind: 'move', ids: ['a', 'c'], dx: 10, dy: 5 });
  canvas.edit({
    kind: 'group',
    group: { id: 'g', nodeIds: ['a', 'b'], label: 'Pair', alignment: 'row' },
  });
  canvas.edit({ kind: 'remove', ids: ['a'] });
  const last = canvas.getDocument();
  // Removing `a` also takes it out of the parents of `b`, and the pair, left with one member, is
  // dissolved.
  expect(canvas.getNode('b')).toMatchObject({ parentIds: [], groupId: undefined });
  expect(last.groups).toEqual([]);

  for (let step = 0; step < 3; step += 1) expect(canvas.undo()).toBe(true);
  expect(canvas.getDocument()).toEqual(first);
  for (let step = 0; step < 3; step += 1) canvas.redo();
  expect(canvas.getDocument()).toEqual(last);
});

test('undo takes back what the person did, never a result that arrived since', () => {
  const canvas = canvasWith(node('a'));
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: 'a fox' } });
  canvas.changeWithoutUndo({ kind: 'patch', id: 'a', patch: { status: 'loading' } });
  // Refused because `a` is loading. The same call works below, once the result is in.
  expect(canvas.undo()).toBe(false);
  canvas.changeWithoutUndo({
    kind: 'patch',
    id: 'a',
    patch: { status: 'success', resultUrl: '/fox.png' },
  });
  canvas.undo();
  // The result was written into the history as well, so the older state comes back with the
  // picture but without the prompt.
  expect(canvas.getNode('a')).toMatchObject({ prompt: '', resultUrl: '/fox.png' });
  canvas.redo();
  expect(canvas.getNode('a')).toMatchObject({ prompt: 'a fox', resultUrl: '/fox.png' });
});

test('what an agent does after an undo leaves the way forward to paid pictures', () => {
  const canvas = canvasWith(node('old'));
  canvas.editForAgent([{ kind: 'add', nodes: [node('boat')] }]);
  canvas.changeWithoutUndo({
    kind: 'patch',
    id: 'boat',
    patch: { status: 'success', resultUrl: '/boat.png' },
  });
  canvas.undo();
  canvas.editForAgent([{ kind: 'add', nodes: [node('rain')] }]);
  const ids = () => canvas.getState().nodes.map(({ id }) => id);
  expect(ids()).toEqual(['old', 'rain']);

  canvas.redo();
  // The redone node returns to its place before `rain`, and the agent's later step is kept.
  expect(ids()).toEqual(['old', 'boat', 'rain']);
  expect(canvas.getNode('boat')?.resultUrl).toBe('/boat.png');
  canvas.undo();
  canvas.undo();
  expect(ids()).toEqual(['old']);
  // Unlike an agent's edit, one by the person cuts off the redo.
  canvas.edit({ kind: 'add', nodes: [node('own')] });
  expect(canvas.redo()).toBe(false);
});

test('what is put right by itself is no change of the project and no step', () => {
  const canvas = canvasWith(node('a', { resolution: '9K' }));
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: 'a fox' } });
  const { version } = canvas.getState();
  // Saved with the current version, so a correction that raised the version would show up as
  // unsaved.
  canvas.saved({ workflowId: 'w', revision: 1, version });
  canvas.correctUnsaved([{ id: 'a', patch: { resolution: '1K' } }]);
  expect(canvas.getNode('a')?.resolution).toBe('1K');
  expect(canvas.hasUnsavedChanges()).toBe(false);
  canvas.undo();
  // The correction leaves the history alone, so undo restores the recorded 9K.
  expect(canvas.getNode('a')).toMatchObject({ prompt: '', resolution: '9K' });
});

test('edits with one mark are one step, and nothing is recorded when nothing changed', () => {
  const canvas = canvasWith(node('a'));
  for (const prompt of ['a', 'a f', 'a fox']) {
    canvas.edit({ kind: 'patch', id: 'a', patch: { prompt } }, 'prompt:a');
  }
  const { version } = canvas.getState();
  // The empty list is a new array with equal content. It must not count as a change, though commit
  // compares fields by identity.
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: 'a fox', parentIds: [] } });
  expect(canvas.getState().version).toBe(version);
  canvas.undo();
  expect(canvas.getNode('a')?.prompt).toBe('');
});

test('another canvas knows nothing of the one before it', () => {
  const canvas = canvasWith(node('a'));
  canvas.select(['a']);
  const { openings } = canvas.getState();
  canvas.open({ ...canvas.getDocument(), nodes: [node('z')] }, { workflowId: 'w', revision: 3 });
  expect(canvas.undo()).toBe(false);
  expect(canvas.getState()).toMatchObject({
    openings: openings + 1,
    selectedNodeIds: [],
    workflowId: 'w',
  });
  expect(canvas.hasUnsavedChanges()).toBe(false);
});

test('a node keeps its object when another one changes', () => {
  const canvas = canvasWith(node('a'), node('b'));
  const before = canvas.getNode('b');
  canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 1 });
  // Identity matters here, not equality: `useNode` renders again as soon as it gets another
  // object.
  expect(canvas.getNode('b')).toBe(before);
});

test('new nodes get the next callout codes, also after one was deleted', () => {
  const canvas = canvasWith(node('a'), node('b'));
  canvas.edit({ kind: 'remove', ids: ['b'] });
  canvas.edit({ kind: 'add', nodes: [node('c')] });
  // Code 2 went with `b` and is not given out again.
  expect(canvas.getState().nodes.map(({ calloutCode }) => calloutCode)).toEqual(['1', '3']);
});
