/*
 * Checks which model a selection shares, which models its menu offers, and which nodes a chosen
 * model changes. The nodes are built from the first entries of the real catalogue.
 */
import { expect, test } from 'vitest';
import { IMAGE_MODELS, VIDEO_MODELS } from '../../shared/providers.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import {
  buildSelectionModelPatch,
  getCommonSelectionModel,
  getSelectionModelMenu,
  type SelectionModel,
} from './selection-models.ts';

const [first, second] = IMAGE_MODELS;
/**
 * The first model is the default, so a test names a model only where it matters.
 */
const image = (id: string, imageModel = first?.id, fields = {}) =>
  makeNode(id, 'Image', { imageModel, ...fields });
const clip = makeNode('clip', 'Video', { videoModel: VIDEO_MODELS[0]?.id });

test('pictures share a model or show a mix, whatever texts are among them', () => {
  const text = makeNode('t', 'Text');
  expect(getCommonSelectionModel([text, image('a'), image('b')])?.model).toBe(first);
  expect(getCommonSelectionModel([image('a'), image('b', second?.id)])).toBeUndefined();
  expect(getCommonSelectionModel([image('a'), clip])).toBeUndefined();
  // Texts have no model and are skipped, which leaves nothing here to share.
  expect(getCommonSelectionModel([text])).toBeUndefined();
});

test('the menu offers models for what is selected and free', () => {
  const kinds = (...nodes: Parameters<typeof getSelectionModelMenu>[0]) => [
    ...new Set(getSelectionModelMenu(nodes).map(({ kind }) => kind)),
  ];
  expect(kinds(image('a'), clip)).toEqual(['image', 'video']);
  // The loading picture can't change its model, so only the clip brings its kind into the menu.
  expect(kinds(image('a', first?.id, { status: 'loading' }), clip)).toEqual(['video']);
  // Without a set of enabled models nothing is filtered out; with this one, a single entry is
  // left.
  expect(getSelectionModelMenu([image('a')], new Set([second?.id ?? '']))).toHaveLength(1);
});

test('a model changes only the nodes of its kind that are not at work', () => {
  // The cast is needed because `second` may be undefined for the type checker.
  const model = { kind: 'image', model: second } as SelectionModel;
  expect(buildSelectionModelPatch(image('a'), model)).toMatchObject({ imageModel: second?.id });
  expect(buildSelectionModelPatch(clip, model)).toBeUndefined();
  // A queued node counts as at work, just like a loading one.
  const busy = image('a', first?.id, { status: 'queued' });
  expect(buildSelectionModelPatch(busy, model)).toBeUndefined();
});
