/*
 * Runs cardChromeOf over a table of node types, node fields and circumstances, and compares the
 * controls it returns. A row lists only what differs from a resting card that is selected alone,
 * so an empty object means the ordinary case. No store or component takes part, since the function
 * gets everything as arguments.
 */
import { expect, test } from 'vitest';
import type { NodePatch, NodeType } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { cardChromeOf } from './card-chrome.ts';

/**
 * Given pictures keep their connectors when a drag hides the panel, while a plain image falls to
 * 'none'.
 */
const uploaded: NodePatch = { resultUrl: '/library/images/a.png', isUploadedAsset: true };
const moment: NodePatch = { selectedVideoFrameTime: 2, selectedVideoFrameSourceNodeId: 'clip' };

test.each<[string, NodeType, NodePatch, Parameters<typeof cardChromeOf>[1] | object, string]>([
  ['an image selected alone', 'Image', {}, {}, 'panel'],
  ['one of several', 'Image', {}, { isAlone: false }, 'none'],
  ['an image that was dragged', 'Image', {}, { suppressNodeChrome: true }, 'none'],
  ['an uploaded image', 'Image', uploaded, {}, 'connectors'],
  [
    'an uploaded image that was dragged',
    'Image',
    uploaded,
    { suppressNodeChrome: true },
    'connectors',
  ],
  ['a moment of a clip', 'Image', moment, {}, 'connectors'],
  [
    'an edited image that was dragged',
    'Image',
    { isEditedAsset: true },
    { suppressNodeChrome: true },
    'connectors',
  ],
  ['a panel taken out of a picture', 'Image', { prompt: 'Extract panel #2' }, {}, 'none'],
  ['an enhanced draft', 'Video', { videoMode: 'draft-enhance' }, {}, 'connectors'],
  ['a text, which has nothing to set', 'Text', {}, {}, 'connectors'],
  ['a style', 'Style', {}, {}, 'connectors'],
  ['a style that is being changed', 'Style', {}, { isEdited: true }, 'panel'],
  ['a link', 'Link', {}, {}, 'panel'],
  ['a link that was dragged', 'Link', {}, { suppressNodeChrome: true }, 'none'],
])('around %s', (_case, type, fields, circumstances, chrome) => {
  // The row's circumstances are spread last and so win: { isAlone: false } alone is enough to turn
  // the first row's 'panel' into 'none'.
  const usual = { isAlone: true, suppressNodeChrome: false, isEdited: false };
  expect(cardChromeOf(makeNode('a', type, fields), { ...usual, ...circumstances })).toBe(chrome);
});
