/*
 * Checks how an edited picture takes the place of the one it was made from, in a list of results,
 * as a lone result, among variations and as a frame of a clip. Each test lays the returned patch
 * over the node and then reads what the node shows, so fields that the patch must clear are
 * covered too.
 */
import { expect, test } from 'vitest';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { createBlankNode } from '../node-factory.ts';
import { indexNodes } from '../node-index.ts';
import { getResultAspectRatio, shownPicture } from '../results/shown-picture.ts';
import { overwritePicture } from './overwrite-picture.ts';

const saved = {
  ...createBlankNode('Image', 0, 0),
  ...({ resultUrl: '/new.png', resultAspectRatio: '4/5', status: 'success' } as const),
};
const parent = (id: string, type: WorkflowNode['type']) => ({ ...createBlankNode(type, 0, 0), id });
const others = [parent('clip', 'Video'), parent('text', 'Text')];

/**
 * The clip and the text are in the index as well, so that the parents can be told apart by type.
 */
function overwrite(fields: NodePatch, editedUrl: string): WorkflowNode {
  const node = { ...createBlankNode('Image', 0, 0), ...fields };
  return { ...node, ...overwritePicture(node, editedUrl, saved, indexNodes([node, ...others])) };
}

// The place is found by the address of the edited picture, not by the carousel, which stands at 0
// here. The stored address has a query that the given one lacks, and they must still match.
test('only the edited one of several pictures is replaced, though another is shown by now', () => {
  const node = overwrite(
    {
      resultUrls: ['/a.png', '/b.png', '/c.png?t=1'],
      resultAspectRatios: ['1/1', '1/1', '1/1'],
      carouselIndex: 0,
    },
    '/c.png',
  );
  expect(node.resultUrls).toEqual(['/a.png', '/b.png', '/new.png']);
  expect(node.resultAspectRatios).toEqual(['1/1', '1/1', '4/5']);
  expect(shownPicture(node)).toMatchObject({ url: '/new.png', index: 2 });
});

// The old ratio stands in a list, which must not outlive the picture it belonged to.
test('a lone picture takes the shape of the edited one', () => {
  const node = overwrite({ resultUrl: '/a.png', resultAspectRatios: ['1/1'] }, '/a.png');
  expect(getResultAspectRatio(node)).toBe(4 / 5);
});

// The place counts failed variations too: the picture is at 1, though it is the first that
// succeeded.
test('a variation has its own place among those that failed', () => {
  const failed = { status: 'failed' } as const;
  const made = { status: 'success', url: '/a.png' } as const;
  const node = overwrite(
    { resultUrl: '/a.png', imageVariations: [failed, made], carouselIndex: 1 },
    '/a.png',
  );
  expect(node.imageVariations).toEqual([failed, { status: 'success', url: '/new.png' }]);
  expect(shownPicture(node)?.url).toBe('/new.png');
});

// The frame's address is in neither list of results, so the new picture is added instead of
// replacing one: the count becomes 1 without earlier results and 3 with two.
test.each([{ resultUrls: undefined }, { resultUrls: ['/a.png', '/b.png'] }])(
  'a picture of a clip no longer hangs on the clip, and hides nothing: $resultUrls',
  ({ resultUrls = [] }) => {
    const node = overwrite(
      {
        selectedVideoFrameUrl: '/frame.png',
        selectedVideoFrameSourceNodeId: 'clip',
        parentIds: ['clip', 'text'],
        ...(resultUrls.length > 0 && { resultUrls }),
      },
      '/frame.png',
    );
    // Only the clip is disconnected; the text remains an input.
    expect(node.parentIds).toEqual(['text']);
    expect(node.selectedVideoFrameSourceNodeId).toBeUndefined();
    expect(shownPicture(node)).toMatchObject({ url: '/new.png', count: resultUrls.length + 1 });
  },
);
