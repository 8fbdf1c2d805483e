/*
 * Defines the state of a tutorial and the rules by which an action may change it. The reducer
 * checks the catalog version, then the conditions of the action, and returns a new state; times
 * come in with the actions, so it reads no clock. A run goes from 'not_started' to 'in_progress'
 * and on to 'skipped' or 'completed', and a restart begins it again. Finishing the last step
 * doesn't complete the tutorial: a separate 'complete' action has to follow.
 */
import {
  isTutorialStep,
  MORLY_STEPS,
  QUICKSTART_TUTORIAL,
  type Tutorial,
  type TutorialStepId,
} from '../quickstart.ts';

/**
 * These lists give both the types and the values against which stored records are checked, so
 * removing a value makes records that contain it invalid.
 */
export const TUTORIAL_STATUSES = ['not_started', 'in_progress', 'skipped', 'completed'] as const;
export const MORLY_LESSON_STATUSES = ['pending', 'completed', 'finish_later'] as const;
export const REWARD_STATUSES = ['locked', 'syncing', 'granted'] as const;

/** The progress of an account in one version of a tutorial. */
export interface TutorialState {
  tutorialId: string;
  version: number;
  status: (typeof TUTORIAL_STATUSES)[number];
  /** Null once the tutorial is complete, or when its last lesson was put off. */
  currentStepId: TutorialStepId | null;
  /**
   * The next step is found by what this list contains, not by its order.
   */
  completedStepIds: readonly TutorialStepId[];
  stepCompletedAt: Readonly<Partial<Record<TutorialStepId, string>>>;
  startedAt: string | null;
  skippedAt: string | null;
  completedAt: string | null;
  /**
   * Tells runs apart when merging: an answer with a lower count than this one comes from an
   * earlier run and doesn't replace the local progress.
   */
  restartCount: number;
  morlyLessonStatus: (typeof MORLY_LESSON_STATUSES)[number];
  /**
   * Stays 'locked' until the tutorial is completed, then waits as 'syncing' for the grant. A
   * restart keeps the value.
   */
  rewardStatus: (typeof REWARD_STATUSES)[number];
  rewardGrantedAt: string | null;
}

export type TutorialAction =
  | { type: 'resume' | 'finish_morly_later' | 'reward_syncing' }
  | { type: 'start' | 'skip' | 'restart' | 'complete' | 'reward_granted'; at: string }
  | { type: 'complete_step'; at: string; stepId: TutorialStepId };

/**
 * A class of its own, so that callers can tell a refused action from other errors, which they
 * throw on.
 */
export class InvalidOnboardingTransitionError extends Error {
  override readonly name = 'InvalidOnboardingTransitionError';
}

export const createInitialTutorialState = ({
  id,
  version,
  steps,
}: Tutorial = QUICKSTART_TUTORIAL): TutorialState => ({
  tutorialId: id,
  version,
  status: 'not_started',
  currentStepId: steps[0]?.id ?? null,
  completedStepIds: [],
  stepCompletedAt: {},
  startedAt: null,
  skippedAt: null,
  completedAt: null,
  restartCount: 0,
  morlyLessonStatus: 'pending',
  rewardStatus: 'locked',
  rewardGrantedAt: null,
});

/**
 * Goes by catalog order and fills gaps: with the first and third step completed, it answers the
 * second. Null means that no step is open.
 */
export const firstOpenStep = (
  completed: readonly TutorialStepId[],
  { steps }: Tutorial = QUICKSTART_TUTORIAL,
) => steps.find(({ id }) => !completed.includes(id))?.id ?? null;

function demand(isAllowed: boolean, otherwise: string) {
  if (!isAllowed) throw new InvalidOnboardingTransitionError(otherwise);
}

/** The state after an action. Throws when the action doesn't fit the current state. */
export function reduceTutorialState(
  state: TutorialState,
  action: TutorialAction,
  tutorial: Tutorial = QUICKSTART_TUTORIAL,
): TutorialState {
  demand(
    state.tutorialId === tutorial.id && state.version === tutorial.version,
    'Tutorial state does not match the active catalog version.',
  );
  const { status, currentStepId, completedStepIds, rewardStatus, rewardGrantedAt } = state;
  switch (action.type) {
    case 'start':
      demand(status === 'not_started', 'Only a new tutorial can be started.');
      return { ...state, status: 'in_progress', startedAt: action.at };

    case 'resume':
      demand(status === 'skipped', 'Only a skipped tutorial can be resumed.');
      return {
        ...state,
        status: 'in_progress',
        skippedAt: null,
        currentStepId: firstOpenStep(completedStepIds, tutorial),
      };

    case 'complete_step': {
      const { stepId, at } = action;
      demand(status === 'in_progress', 'Tutorial steps can only complete during an active run.');
      // Enforces the order and also refuses a repeated step, since the current one has moved on by
      // then.
      demand(stepId === currentStepId, `Expected step ${currentStepId ?? 'none'}, not ${stepId}.`);
      demand(isTutorialStep(stepId, tutorial), `Unknown tutorial step ${stepId}.`);
      const completed = [...completedStepIds, stepId];
      return {
        ...state,
        completedStepIds: completed,
        stepCompletedAt: { ...state.stepCompletedAt, [stepId]: at },
        currentStepId: firstOpenStep(completed, tutorial),
        ...(stepId === 'morly_nodes_created_and_connected' && { morlyLessonStatus: 'completed' }),
      };
    }

    case 'finish_morly_later':
      demand(
        status === 'in_progress' && MORLY_STEPS.includes(currentStepId),
        'Morly can only be deferred from the Morly lesson.',
      );
      // The status stays 'in_progress' with no current step, and the put-off steps are not marked
      // as completed. The 'complete' action has to follow.
      return { ...state, morlyLessonStatus: 'finish_later', currentStepId: null };

    case 'skip':
      demand(
        status === 'not_started' || status === 'in_progress',
        'Only an unfinished tutorial can be skipped.',
      );
      // Completed steps are kept, so that 'resume' can find the first open one.
      return { ...state, status: 'skipped', skippedAt: action.at };

    case 'restart':
      demand(status !== 'not_started', 'A tutorial must be started before it can be restarted.');
      // Starts from the initial state to clear steps and times. The reward is carried over, as a
      // granted one would otherwise be locked again.
      return {
        ...createInitialTutorialState(tutorial),
        status: 'in_progress',
        startedAt: action.at,
        restartCount: state.restartCount + 1,
        rewardStatus,
        rewardGrantedAt,
      };

    case 'complete':
      // Optional steps don't count here: with the quickstart, ten of the 13 steps are enough.
      demand(
        status === 'in_progress' &&
          tutorial.steps.every((step) => !step.required || completedStepIds.includes(step.id)),
        'All required tutorial steps must complete first.',
      );
      // After a repeated run, a reward that was already granted must not go back to 'syncing'.
      return {
        ...state,
        status: 'completed',
        currentStepId: null,
        completedAt: action.at,
        rewardStatus: rewardStatus === 'granted' ? 'granted' : 'syncing',
      };

    case 'reward_syncing':
      demand(
        status === 'completed' && rewardStatus !== 'granted',
        'Only a completed, ungranted reward can sync.',
      );
      return { ...state, rewardStatus: 'syncing' };

    case 'reward_granted':
      demand(status === 'completed', 'A reward cannot be granted before tutorial completion.');
      return { ...state, rewardStatus: 'granted', rewardGrantedAt: action.at };
  }
}
