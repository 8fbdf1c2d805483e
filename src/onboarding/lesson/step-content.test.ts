/*
 * Checks which card getTutorialStepContent returns for a step in a given situation. The first
 * table changes the usual situation and expects the card for whatever is missing, even if that
 * belongs to an earlier step. The second checks when a sample is offered for the image. Only the
 * content objects are compared, and nothing is rendered.
 */
import { expect, test, vi } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import type { LessonActions, Situation } from './lesson-step.ts';
import { getTutorialStepContent } from './step-content.ts';

// The selectors are built with CSS.escape, which a test run outside a browser may lack. The ids
// here need no escaping, so String will do.
vi.stubGlobal('CSS', { escape: String });

const image = makeNode('image', 'Image', { prompt: 'A hummingbird', resultUrl: '/image.webp' });
const video = makeNode('video', 'Video', { parentIds: ['image'] });

/**
 * Nothing is missing here for either step of the first table: the rows without a change get
 * 'Animate the shot' and 'Send the prompt'.
 */
const usual: Situation = {
  image,
  video,
  cancelledNodeIds: [],
  selectedNodeId: undefined,
  isNodeLibraryOpen: false,
  isConnectorMenuOpen: false,
  isSettingsMenuOpen: false,
  isApiProvidersOpen: false,
  isChatOpen: true,
  hasDraftForMorly: true,
  isMorlyBuilding: false,
  isAgreementAwaited: false,
  managedModels: 'ready',
};

test.each([
  ['video_result_applied', {}, 'Animate the shot'],
  ['video_result_applied', { image: undefined }, 'Add an Image node'],
  ['video_result_applied', { image: makeNode('new') }, 'Describe the first frame'],
  [
    'video_result_applied',
    { image: makeNode('new', 'Image', { prompt: 'A bird' }) },
    'Generate the first frame',
  ],
  ['video_result_applied', { video: undefined }, 'Choose a Video node'],
  ['morly_nodes_created_and_connected', {}, 'Send the prompt'],
  ['morly_nodes_created_and_connected', { hasDraftForMorly: false }, 'Add the Morly prompt'],
  [
    'morly_nodes_created_and_connected',
    { hasDraftForMorly: false, isMorlyBuilding: true },
    'Morly is building the shot',
  ],
] as const)('%s with %j teaches what is missing: %s', (step, change, title) => {
  const done: string[] = [];
  // A partial set is enough, and a button that called another action would make the test fail.
  const hands = {
    completeStep: (id) => done.push(id),
    writePrompt() {},
    draftForMorly() {},
  } as Partial<LessonActions> as LessonActions;
  const content = getTutorialStepContent(step, { ...usual, ...change }, false, hands);
  expect(content.title).toBe(title);
  // Pressing the main button must not complete a step in any row. Cards without such a button pass
  // this check as they are.
  content.onPrimary?.();
  expect(done).toEqual([]);
});

test.each([
  ['was never asked for', {}, [], undefined],
  ['has failed', { status: 'error' }, [], 'Use a sample'],
  ['was given up', {}, ['image'], 'Use a sample'],
] as const)('a picture that %s', (_what, fields, cancelledNodeIds, label) => {
  // The first and third rows build the same node and differ only in cancelledNodeIds, which shows
  // that the list alone brings up the sample.
  const asked = makeNode('image', 'Image', { prompt: 'A bird', ...fields });
  const now = { ...usual, image: asked, cancelledNodeIds };
  const hands = {} as LessonActions;
  const content = getTutorialStepContent('image_result_applied', now, false, hands);
  expect(content.primaryLabel).toBe(label);
});
