/*
 * Checks that changing the model rewrites an improved prompt but leaves a prompt alone that
 * somebody wrote since. The store and the rewriting are real, while the shell, the session, the
 * project and the speech are replaced.
 */
import { expect, test, vi } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { adjustPromptToModel } from './improve-prompt.ts';

/**
 * Vitest moves the mocks above the imports, so the function they use has to be hoisted as well.
 */
const { callShell } = vi.hoisted(() => ({
  callShell: vi.fn(async () => ({ improvedPrompt: 'A fox, for Kling', recommendedModelIds: [] })),
}));
vi.mock('../../backend/shell.ts', () => ({ callShell }));
vi.mock('../../session/index.ts', () => ({ getSignInIdToken: async () => 'token' }));
// A project that stays open sends the answer through the store, where the test reads it.
vi.mock('../../workflow/home.ts', () => ({ rememberProject: () => ({ isOpen: () => true }) }));
vi.mock('../../ui/spoken-news.tsx', () => ({ speak() {} }));

test.each([
  ['the improved prompt', 'A fox, softly lit', 'A fox, for Kling'],
  ['what somebody wrote instead', 'A wolf at night', 'A wolf at night'],
])('another model rewrites %s only as long as it stands', async (_, prompt, expected) => {
  const improved = { promptImproved: true, lastImprovedPrompt: 'A fox, softly lit' };
  const node = makeNode('fox', 'Image', { prompt, ...improved });
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [node] });
  await adjustPromptToModel('fox', []);
  expect(canvas.getNode('fox')?.prompt).toBe(expected);
});
