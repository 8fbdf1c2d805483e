/*
 * Pins the exact sentences a screen reader gets for a card: its own description, its inputs and
 * its number among crops of the same name. The expected texts include the punctuation, because the
 * parts are joined into one string and a doubled full stop would be read out.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { describeCard, describeCrop, describeInputs } from './describe-card.ts';

/**
 * Longer than the 60 letters a description keeps. The cut falls inside "reflections", so that
 * piece is dropped and the text ends in "long…", with no full stop after the ellipsis.
 */
const LONG = 'A paper lantern festival on a quiet lake at dusk, long reflections, soft mist.';

test.each<[Partial<WorkflowNode>, string]>([
  [{}, 'Empty. Enter to edit'],
  [{ prompt: 'A fox\n\nin the snow.' }, 'A fox in the snow. Enter to edit'],
  [{ status: 'loading', prompt: 'A fox' }, 'Generating. A fox. Enter to edit'],
  [
    { status: 'success', resultUrl: '/library/images/fox.png', title: 'Fox', prompt: 'Fox' },
    'Image. Finished. Enter to edit',
  ],
  [{ status: 'success', resultUrl: '/library/images/fox.png' }, 'Finished. Enter to edit'],
  [
    { status: 'success', resultUrl: '/a.png', resultUrls: ['/a.png', '/b.png'], carouselIndex: 1 },
    'Finished. Result 2 of 2. Enter to edit',
  ],
  [
    { selectedVideoFrameSourceNodeId: 'clip', selectedVideoFrameTime: 1 },
    'Freeze frame. Enter to edit',
  ],
  [{ type: 'Video Trim', parentIds: ['clip'] }, 'Not trimmed yet. Enter to edit'],
  [{ type: 'Link', linkUrl: 'https://example.com/a' }, 'https://example.com/a. Enter to edit'],
  [
    { status: 'error', errorMessage: 'The prompt was refused.', prompt: 'A fox' },
    'Failed. The prompt was refused. A fox. Enter to edit',
  ],
  [
    { status: 'error', prompt: LONG },
    'Failed. A paper lantern festival on a quiet lake at dusk, long… Enter to edit',
  ],
])('%j is described as "%s"', (fields, description) => {
  // The fields may replace the type 'Image', as the trim and link rows do.
  expect(describeCard(makeNode('a', 'Image', fields))).toBe(description);
});

test('a card names its inputs, and counts many', () => {
  // Titles double as ids here, so the parent ids below can be read as names.
  const inputs = ['Fox', 'Lake', 'Snow', 'Moon'].map((title) =>
    makeNode(title, 'Image', { title }),
  );
  const index = new Map(inputs.map((node) => [node.id, node]));
  // Up to three inputs are named and more are counted, which is why four give "4 inputs".
  const inputsOf = (...parentIds: string[]) =>
    describeInputs(makeNode('clip', 'Video', { parentIds }), index);
  expect(inputsOf()).toBe('');
  expect(inputsOf('Fox', 'Lake')).toBe('. Input from Fox and Lake');
  expect(inputsOf('Fox', 'Lake', 'Snow', 'Moon')).toBe('. 4 inputs');
});

test('crops of the same name are told apart by their numbers', () => {
  const crop = (id: string, title: string) =>
    makeNode(id, 'Image', { title, parentIds: ['lake'], isEditedAsset: true });
  // Crops a and b share both source and title, so they are numbered in the order of the index. The
  // source isn't an edited picture and c has a title of its own, so neither gets a number.
  const nodes = [makeNode('lake', 'Image'), crop('a', 'Lake'), crop('b', 'Lake'), crop('c', 'Sky')];
  const index = new Map(nodes.map((node) => [node.id, node]));
  expect(nodes.map((node) => describeCrop(node, index))).toEqual([
    '',
    'Edited picture 1 of 2. ',
    'Edited picture 2 of 2. ',
    '',
  ]);
});
