/*
 * Checks when a card counts as finished, so that generating it again would only repeat it. The
 * cases go from the node's own state, through a project that is saved and read again, to changes
 * of its connected texts and pictures. The last one covers a return to an earlier result.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { readNode } from '../../document/files/read-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { imageSettingsOf } from '../../document/results/image-results.ts';
import { videoSettingsOf } from '../../document/results/video-results.ts';
import { getImageInputs } from '../../generation/image-inputs.ts';
import { type NodeRun, noteInputs } from '../../generation/node-run.ts';
import { isFinishedAsIs } from './finished-nodes.ts';

const made = { resultUrl: '/library/images/owl.png', prompt: 'An owl' };
/**
 * Without carouselSettings, the present settings stand for those of the result, so the first two
 * cases depend on the result and the status alone. The last case has noted other words, and
 * nothing there equals the present ones.
 */
const cases: [state: string, fields: Partial<WorkflowNode>, isFinished: boolean][] = [
  ['finished', { ...made, status: 'success' }, true],
  ['finished, and another take has failed', { ...made, status: 'error' }, true],
  ['being made anew', { ...made, status: 'loading' }, false],
  ['failed', { prompt: 'An owl', status: 'error' }, false],
  ['made with other words', { ...made, carouselSettings: [{ prompt: 'A cat' }] }, false],
];

test.each(cases)('a picture that is %s', (_state, fields, isFinished) => {
  expect(isFinishedAsIs(makeNode('owl', 'Image', fields), new Map())).toBe(isFinished);
});

test.each([
  ['Image', imageSettingsOf, { imageModel: 'rich' }],
  ['Video', videoSettingsOf, { videoModel: 'rich', videoDuration: 8 }],
] as const)(
  'a finished card is still that in a reopened project: %s',
  (type, settingsOf, model) => {
    const node = makeNode('owl', type, {
      ...made,
      ...model,
      status: 'success',
      aspectRatio: '16:9',
    });
    // JSON drops undefined fields and readNode builds the node anew. The settings taken from it
    // afterwards must still equal the saved ones, or a reopened project would have its cards made
    // again.
    const saved = JSON.stringify({ ...node, carouselSettings: [settingsOf(node)] });
    const read = readNode(JSON.parse(saved))!;
    expect(isFinishedAsIs(read, new Map())).toBe(true);
    // Shows that the settings are really compared: 1:1 was never noted, only 16:9.
    expect(isFinishedAsIs({ ...read, aspectRatio: '1:1' }, new Map())).toBe(false);
  },
);

const moon = makeNode('moon', 'Image', { resultUrl: '/moon.png', status: 'success' });
const fox = makeNode('fox', 'Image', { resultUrl: '/fox.png', status: 'success' });
/**
 * Only additions count. Without the moon, no input is left that the result lacked, so the card
 * stays finished.
 */
const inputs: [change: string, parentIds: string[], words: string, isFinished: boolean][] = [
  ['nothing', ['words', 'moon'], 'At night', true],
  ['the connected text', ['words', 'moon'], 'At noon', false],
  ['one more picture', ['words', 'moon', 'fox'], 'At night', false],
  ['one picture less', ['words'], 'At night', true],
];

test.each(inputs)(
  'what has changed since a picture was made: %s',
  (_, parentIds, words, isFinished) => {
    const withWords = (prompt: string) =>
      indexNodes([makeNode('words', 'Text', { prompt }), moon, fox]);
    const node = makeNode('owl', 'Image', {
      ...made,
      imageModel: 'morlavex-nano-banana-2',
      parentIds: ['words', 'moon'],
    });
    const run = { node, nodes: withWords('At night') } as NodeRun;
    // Notes the inputs from the former parents and words. Taken from the changed ones, they would
    // match in each case and prove nothing.
    const noted = noteInputs(run, getImageInputs(node, run.nodes));
    // The present parents come last, since the node still carries the former ones.
    const now: WorkflowNode = { ...node, ...noted, status: 'success', parentIds };
    expect(isFinishedAsIs(now, withWords(words))).toBe(isFinished);
  },
);

test('an earlier result to which somebody has returned is finished, though the last one had fewer inputs', () => {
  const node = makeNode('owl', 'Image', {
    ...made,
    imageModel: 'morlavex-nano-banana-2',
    parentIds: ['moon', 'fox'],
    generationInputs: [],
  });
  const earlier = imageSettingsOf(node);
  // The present settings equal the first entry but not the last, which has another model. The
  // empty generationInputs are therefore left aside; for the last result, they would make the
  // connected pictures count as new.
  const carouselSettings = [earlier, { ...earlier, imageModel: 'grok-imagine-image-quality' }];
  expect(isFinishedAsIs({ ...node, carouselSettings }, indexNodes([moon, fox]))).toBe(true);
});
