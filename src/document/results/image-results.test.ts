/*
 * Checks what leafing to another picture restores from the settings stored with it. The prompt and
 * the remaining settings are decided separately: each is replaced only if some result was made
 * with the node's current value, though an empty prompt is replaced too.
 */
import { expect, test } from 'vitest';
import type { NodePatch } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { restoreResultSettings } from './image-results.ts';

const carouselSettings = [
  { prompt: 'A fox', imageModel: 'gemini-pro' },
  { prompt: 'A bear', imageModel: 'gemini-flash' },
];
const node = (fields: NodePatch) =>
  makeNode('node', 'Image', { imageModel: 'gemini-pro', carouselSettings, ...fields });

test.each([
  ['A fox', 'A bear'],
  ['', 'A bear'],
  ['A fox in the snow, at dusk', 'A fox in the snow, at dusk'],
])('with "%s" written, the picture of a bear is followed by "%s"', (prompt, next) => {
  const settings = restoreResultSettings(node({ prompt }), 1);
  // The restored patch also holds a choice of undefined, which toEqual ignores; toStrictEqual
  // would fail here.
  expect(settings).toEqual({ prompt: next, imageModel: 'gemini-flash' });
});

test('settings that no picture was made with stay while one leafs', () => {
  const results = carouselSettings.map((made) => ({ ...made, aspectRatio: '1:1' }));
  const leaf = (aspectRatio: string) =>
    restoreResultSettings(node({ prompt: 'A fox', aspectRatio }), 1, results);
  expect(leaf('1:1')).toEqual(results[1]);
  // No result has 9:16, so model and ratio are left out of the patch and the node keeps its own.
  // The prompt matches the first result and is still replaced.
  expect(leaf('9:16')).toEqual({ prompt: 'A bear' });
});

test('a picture without settings of its own changes nothing', () => {
  expect(restoreResultSettings(node({ prompt: 'A fox' }), 2)).toEqual({});
});
