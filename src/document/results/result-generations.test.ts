/*
 * Checks when a node's single stored providerGeneration is reported for the result on show. Each
 * node first passes through readNode, as a loaded one would, and shownGeneration is then asked
 * about it.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { readNode } from '../files/read-node.ts';
import { shownGeneration } from './result-generations.ts';

const files = (folder: string, type: string) =>
  [1, 2].map((n) => `/library/${folder}/${n}.${type}`);
/**
 * The defaults only narrow the types to string, since the helper returns two addresses each time.
 */
const [first = '', second = ''] = files('videos', 'mp4');
const [picture = '', other = ''] = files('images', 'png');
const clips = { resultUrls: [first, second] };

// Both rows with two clips hold the same list, and only resultUrl differs: the last entry is the
// latest clip. Among several pictures even the last one gets nothing.
test.each<[string, WorkflowNode['type'], Partial<WorkflowNode>, boolean]>([
  ['its only clip', 'Video', { resultUrl: first }, true],
  ['the latest clip', 'Video', { ...clips, resultUrl: second }, true],
  ['an earlier clip', 'Video', { ...clips, resultUrl: first }, false],
  ['its only picture', 'Image', { resultUrl: `${picture}?t=1` }, true],
  ['one of several pictures', 'Image', { resultUrls: [picture, other], carouselIndex: 1 }, false],
  ['a picture that was edited since', 'Image', { resultUrl: picture, isEditedAsset: true }, false],
])(
  'what an older project knows of the last run is said of %s: %#',
  (_what, type, fields, isSaid) => {
    const providerGeneration = {
      providerId: 'google',
      modelId: 'gemini-omni',
      interactionId: 'last',
    };
    const node = readNode(makeNode('a', type, { providerGeneration, ...fields }));
    expect(node && shownGeneration(node)).toEqual(isSaid ? providerGeneration : undefined);
  },
);
