/*
 * Checks which change recoverGeneration makes to an image node for a given backend answer. Each
 * row holds a node, an answer and the expected patch, where undefined means that the node must
 * stay as it is. No job id is passed, so the start time of the answer decides whether it is news.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../tests/kit/make-node.ts';
import { recoverGeneration } from './recovered-result.ts';

/**
 * Times differ only in their minute, so at(9) is before and at(11) after the at(10) that the nodes
 * below use.
 */
const at = (minute: number) => new Date(Date.UTC(2030, 0, 1, 12, minute)).toISOString();
/**
 * The address has a query on purpose: the backend's "/shown.png" must be recognized as the same
 * picture.
 */
const settled = { generationSettledAt: Date.parse(at(10)), resultUrl: '/shown.png?t=1' };
/**
 * An answer that started at exactly this time still counts as news, which the last row depends on.
 */
const loading = { status: 'loading', generationStartTime: Date.parse(at(10)) } as const;

// In the second row, "/shown.png" is dropped as already present and "/removed.png" because its
// history entry, at(8), is older than at(10). Only "/new.png" is added, at index 1. In the third
// row, a start time of 1 lies before the window opened, which brings the label.
test.each([
  {
    what: 'an older result leaves the shown one',
    node: settled,
    answer: { status: 'success', resultUrl: '/old.png', generationStartedAt: at(9) },
    patch: undefined,
  },
  {
    what: 'a newer result is added, without those that were known before',
    node: settled,
    answer: {
      status: 'success',
      resultUrl: '/new.png',
      resultUrls: ['/new.png', '/shown.png', '/removed.png'],
      generationStartedAt: at(11),
      history: [
        { resultUrls: ['/new.png'], generationStartedAt: at(11) },
        { resultUrls: ['/removed.png'], generationStartedAt: at(8) },
      ],
    },
    patch: {
      status: 'success',
      carouselIndex: 1,
      resultUrls: ['/shown.png?t=1', expect.stringMatching(/^\/new\.png\?t=\d+$/)],
    },
  },
  {
    what: 'a result that was ordered before the window opened is named as that',
    node: { status: 'loading', generationStartTime: 1 },
    answer: { status: 'success', resultUrl: '/new.png', generationStartedAt: at(11) },
    patch: { status: 'success', generationRecoveryLabel: 'Recovered result' },
  },
  {
    what: 'a picture that was edited stays',
    node: { ...settled, isEditedAsset: true },
    answer: { status: 'success', resultUrl: '/new.png', generationStartedAt: at(11) },
    patch: undefined,
  },
  {
    what: 'an old failure leaves a good node alone',
    node: settled,
    answer: { status: 'error', errorMessage: 'No', generationStartedAt: at(9), updatedAt: at(30) },
    patch: undefined,
  },
  {
    what: 'a run that the application was closed in tells why it failed',
    node: {},
    answer: { status: 'error', errorMessage: 'Morlavex was closed.', generationStartedAt: at(9) },
    patch: { status: 'error', errorMessage: 'Morlavex was closed.' },
  },
  {
    what: 'a node waits for nothing that never reached the backend',
    node: loading,
    answer: { status: 'none' },
    patch: { status: 'idle' },
  },
  {
    what: 'variations that are still being made are not shown as failed',
    node: { imageVariations: [{ status: 'failed' }, { status: 'failed' }] },
    answer: { status: 'pending', generationStartedAt: at(10) },
    patch: { status: 'loading', imageVariations: undefined },
  },
  {
    what: 'the variations that were stored as failed are filled',
    node: {
      ...loading,
      resultUrl: '/1.png',
      imageVariations: [{ status: 'success', url: '/1.png' }, { status: 'failed' }],
    },
    answer: {
      status: 'success',
      resultUrl: '/1.png',
      resultUrls: ['/1.png', '/2.png'],
      generationStartedAt: at(10),
    },
    patch: {
      status: 'success',
      imageVariations: undefined,
      resultUrls: ['/1.png', expect.stringMatching(/^\/2\.png/)],
    },
  },
] as const)('$what', ({ node, answer, patch }) => {
  const recovered = recoverGeneration(makeNode('a', 'Image', node as never), answer as never);
  // Compares only the listed fields, so a patch may contain more than its row names.
  if (patch) expect(recovered).toMatchObject(patch);
  else expect(recovered).toBeUndefined();
});
