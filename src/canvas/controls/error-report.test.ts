/*
 * Checks both texts made from one failed node: the lines that a person copies and the JSON report
 * for developers. The whole report is compared, so a field added to it has to be added here as
 * well.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { describeError, writeErrorReport } from './error-report.ts';

const failed = makeNode('a', 'Image', {
  status: 'error',
  prompt: 'a private wish',
  imageModel: 'gemini-pro',
  aspectRatio: '16:9',
  parentIds: ['b'],
  errorMessage: 'Google could not complete this generation.',
  generationErrorDetails: { providerMessage: 'Quota', action: 'Wait a moment.', statusCode: 429 },
});
/**
 * The parent has to be in the index with a picture for `hasMediaInput`, while `parentCount` comes
 * from the node's own ids.
 */
const nodes = indexNodes([failed, makeNode('b', 'Image', { resultUrl: '/library/images/b.png' })]);

test('a person copies the words, a developer the circumstances without the prompt', () => {
  expect(describeError(failed)).toBe(
    'Google could not complete this generation.\nProvider: Quota\nWait a moment.',
  );
  // Without details the message stands alone, with no empty lines after it.
  expect(describeError({ ...failed, generationErrorDetails: undefined })).toBe(failed.errorMessage);
  // The fixed date makes `copiedAt` predictable. Fields without a value, such as `code`, vanish in
  // the JSON. The prompt shows up only as its length, 14 characters.
  const report = writeErrorReport(failed, nodes, { runtime: 'desktop', now: new Date(0) });
  expect(report).not.toContain('private');
  expect(JSON.parse(report)).toEqual({
    schemaVersion: 1,
    error: {
      message: failed.errorMessage,
      action: 'Wait a moment.',
      providerMessage: 'Quota',
      statusCode: 429,
    },
    execution: {
      runtime: 'desktop',
      endpoint: '/api/generate-image',
      nodeType: 'Image',
      status: 'error',
    },
    routing: { providerId: 'google', modelId: 'gemini-pro' },
    settings: { aspectRatio: '16:9' },
    inputs: {
      parentCount: 1,
      frameInputCount: 0,
      hasMediaInput: true,
      promptLength: 14,
      promptChipCount: 0,
    },
    timestamps: { copiedAt: '1970-01-01T00:00:00.000Z' },
  });
});
