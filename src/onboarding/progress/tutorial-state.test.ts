/*
 * Checks the tutorial reducer by folding lists of actions over a fresh state. The states built at
 * the top are shared by the tests, which works because the reducer returns new objects instead of
 * changing its input. The counts rely on the quickstart catalog: 13 steps, of which the first ten
 * are required.
 */
import { expect, test } from 'vitest';
import { QUICKSTART_TUTORIAL, type TutorialStepId } from '../quickstart.ts';
import {
  createInitialTutorialState,
  reduceTutorialState,
  type TutorialAction,
  type TutorialState,
} from './tutorial-state.ts';

const AT = '2026-12-31T10:00:00.000Z';
const ids = QUICKSTART_TUTORIAL.steps.map(({ id }) => id);
/**
 * Applies the actions from left to right, so a refused one throws at once and fails the test.
 */
const act = (state: TutorialState, ...actions: TutorialAction[]) =>
  actions.reduce((before, action) => reduceTutorialState(before, action), state);
/**
 * Completes the first steps in catalog order, as the reducer accepts no other. For example,
 * taken(2) completes 'image_node_created' and 'image_prompt_filled'.
 */
const taken = (count: number) =>
  ids.slice(0, count).map((stepId) => ({ type: 'complete_step', at: AT, stepId }) as const);

const fresh = createInitialTutorialState();
const started = act(fresh, { type: 'start', at: AT });
/**
 * The smallest progress that may be completed: ten required steps are done and the three about
 * Morly are open.
 */
const required = act(started, ...taken(10));
const completed = act(required, { type: 'finish_morly_later' }, { type: 'complete', at: AT });

test('all steps lead to the end, and the reward is on its way', () => {
  const whole = act(started, ...taken(13));
  expect(whole).toMatchObject({
    status: 'in_progress',
    currentStepId: null,
    morlyLessonStatus: 'completed',
  });
  expect(act(whole, { type: 'complete', at: AT })).toMatchObject({
    status: 'completed',
    completedAt: AT,
    rewardStatus: 'syncing',
  });
});

test('the lesson about the assistant may be left for later', () => {
  expect(required.currentStepId).toBe('morly_opened');
  expect(completed).toMatchObject({
    status: 'completed',
    currentStepId: null,
    morlyLessonStatus: 'finish_later',
    rewardStatus: 'syncing',
  });
});

// Two completed steps survive the skip, so resuming leads to the third, ids[2].
test('what was skipped goes on where it stood', () => {
  const skipped = act(started, ...taken(2), { type: 'skip', at: AT });
  expect(skipped.skippedAt).toBe(AT);
  expect(act(skipped, { type: 'resume' })).toMatchObject({
    status: 'in_progress',
    skippedAt: null,
    currentStepId: ids[2],
  });
});

// The whole state is compared, so a completed step or an old time left over from the first run
// would fail here.
test('who begins anew keeps the reward and nothing else', () => {
  const rewarded = act(completed, { type: 'reward_granted', at: AT });
  expect(act(rewarded, { type: 'restart', at: AT })).toEqual({
    ...fresh,
    status: 'in_progress',
    startedAt: AT,
    restartCount: 1,
    rewardStatus: 'granted',
    rewardGrantedAt: AT,
  });
});

const step = (stepId: string) =>
  ({ type: 'complete_step', at: AT, stepId: stepId as TutorialStepId }) as const;

// The expected message comes first in a row, since it also names the test. In the row with 'none',
// all 13 steps are taken but the tutorial is still in progress, so the order check refuses the
// step, not the status check. The last row has version 4 against the catalog's 5, which is refused
// before the action is looked at.
test.each<[string, TutorialState, TutorialAction]>([
  ['Only a new tutorial can be started.', started, { type: 'start', at: AT }],
  ['Only a skipped tutorial can be resumed.', started, { type: 'resume' }],
  ['Tutorial steps can only complete during an active run.', fresh, step('image_node_created')],
  [
    'Expected step image_prompt_filled, not video_prompt_filled.',
    act(started, ...taken(1)),
    step('video_prompt_filled'),
  ],
  ['Expected step none, not morly_opened.', act(started, ...taken(13)), step('morly_opened')],
  ['Morly can only be deferred from the Morly lesson.', started, { type: 'finish_morly_later' }],
  ['Only an unfinished tutorial can be skipped.', completed, { type: 'skip', at: AT }],
  ['A tutorial must be started before it can be restarted.', fresh, { type: 'restart', at: AT }],
  [
    'All required tutorial steps must complete first.',
    act(started, ...taken(9)),
    { type: 'complete', at: AT },
  ],
  ['Only a completed, ungranted reward can sync.', started, { type: 'reward_syncing' }],
  [
    'A reward cannot be granted before tutorial completion.',
    started,
    { type: 'reward_granted', at: AT },
  ],
  [
    'Tutorial state does not match the active catalog version.',
    { ...fresh, version: 4 },
    { type: 'start', at: AT },
  ],
])('refused: %s', (message, state, action) => {
  expect(() => reduceTutorialState(state, action)).toThrow(message);
});
