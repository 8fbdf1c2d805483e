/*
 * Turns what a person does in the tutorial into a new record and passes it on in a fixed order:
 * the reducer computes the state, the store receives the record, storage saves it, and the oldest
 * unsent update goes to the sync. An answer or refusal comes back the same way, removing its
 * update and so handing over the next. Nothing is saved or sent until follow has set an account,
 * since the store begins without one.
 */
import { MORLY_STEPS, type TutorialStepId } from '../quickstart.ts';
import { findReward, mergeServerTutorialRecord } from './merge-progress.ts';
import { createProgressSync } from './progress-sync.ts';
import {
  createTutorialRecord,
  enqueueTutorialServerUpdate,
  loadTutorialRecord,
  type OnboardingProgressUpdate,
  type RecordStorage,
  removeTutorialServerUpdate,
  saveTutorialRecord,
  type TutorialRecord,
} from './tutorial-record.ts';
import {
  InvalidOnboardingTransitionError,
  reduceTutorialState,
  type TutorialAction,
} from './tutorial-state.ts';
import {
  now,
  type TrackTutorial,
  type TutorialStore,
  WELCOME_DISMISSED,
} from './tutorial-store.ts';

export interface ProgressDependencies {
  storage: RecordStorage;
  sendProgress(update: OnboardingProgressUpdate): Promise<Record<string, unknown>>;
  track: TrackTutorial;
}

export type LessonProgress = ReturnType<typeof createLessonProgress>;

/** Keeps the progress of an account, on this computer and at the account service. */
export function createLessonProgress(
  { getState, setState }: TutorialStore,
  { storage, sendProgress, track }: ProgressDependencies,
) {
  const progress = () => getState().record.state;
  // Whether the last save has worked. While it is false, memory may hold the only copy, so follow
  // keeps that copy for the same account instead of reading storage.
  let isStored = false;

  const sync = createProgressSync({
    send: sendProgress,
    // Removing the update first lets the next one in the queue go out. The reward is applied only
    // to a completed, ungranted state: the reducer refuses it earlier, and a second grant would
    // replace the stored time.
    onAnswer({ id }, onboarding) {
      changeRecord((record) => removeTutorialServerUpdate(record, id));
      const reward = findReward(onboarding);
      const { status, rewardStatus } = progress();
      if (reward?.isGranted && status === 'completed' && rewardStatus !== 'granted') {
        apply({ type: 'reward_granted', at: reward.grantedAt ?? now() });
      }
    },
    onRefused: ({ id }) => changeRecord((record) => removeTutorialServerUpdate(record, id)),
  });

  function changeRecord(change: (record: TutorialRecord) => TutorialRecord) {
    const { accountId, record } = getState();
    const changed = change(record);
    // Returning the same object signals that nothing changed, as when an update's id is already
    // queued. An equal copy would still be saved.
    if (changed === record) return;
    const isSameStep = changed.state.currentStepId === record.state.currentStepId;
    // The message about a failed exit goes away when the person continues.
    setState({
      record: changed,
      ...(!isSameStep && { reviewedStepId: undefined, error: undefined }),
    });
    store(accountId, changed);
  }

  function store(accountId: string | undefined, record: TutorialRecord) {
    if (accountId) isStored = saveTutorialRecord(storage, accountId, record);
    // Runs even if saving has failed, so that progress can still reach the service. Without an
    // account, it stops the sending.
    sync.follow(accountId, record.pendingServerUpdates[0]);
  }

  type Update = Pick<OnboardingProgressUpdate, 'action' | 'stepId'>;

  /** Applies an action. Returns false if it doesn't fit the current state. */
  function apply(action: TutorialAction, update?: Update) {
    try {
      const state = reduceTutorialState(progress(), action);
      const createdAt = 'at' in action ? action.at : now();
      changeRecord((record) => {
        const changed = { ...record, state };
        return update
          ? enqueueTutorialServerUpdate(changed, { id: crypto.randomUUID(), ...update, createdAt })
          : changed;
      });
      return true;
    } catch (error) {
      if (!(error instanceof InvalidOnboardingTransitionError)) throw error;
      console.warn(error.message);
      return false;
    }
  }

  function complete(stepId: TutorialStepId | null) {
    if (apply({ type: 'complete', at: now() }, { action: 'completed' })) {
      track('completed', stepId ?? '');
    }
  }

  return {
    changeRecord,
    apply,

    completeStep(stepId: TutorialStepId) {
      const { status, currentStepId } = progress();
      if (status !== 'in_progress' || currentStepId !== stepId) return;
      apply({ type: 'complete_step', at: now(), stepId }, { action: 'step_completed', stepId });
      track('step_completed', stepId);
      // The state is read anew, since apply has changed it. After the last open step the current
      // one is null, so 'completed' is queued behind 'step_completed'.
      if (progress().currentStepId === null) complete(stepId);
    },

    finishMorlyLater() {
      // Read before the action, which sets the current step to null, because the tracked event
      // still needs it.
      const { currentStepId } = progress();
      if (!MORLY_STEPS.includes(currentStepId)) return;
      if (apply({ type: 'finish_morly_later' })) complete(currentStepId);
    },

    /** Loads the progress of an account and merges it with that of the account service. */
    follow(accountId: string | undefined, onboarding?: unknown) {
      const known = getState();
      const isSame = accountId === known.accountId;
      // The stored record is read again, since another browser tab may have continued the lesson.
      const isOnlyHere = isSame && !isStored;
      const own = isOnlyHere ? known.record : loadTutorialRecord(storage, accountId ?? '');
      const record = accountId
        ? mergeServerTutorialRecord(own, onboarding)
        : createTutorialRecord();
      const { status } = record.state;
      // For a skipped or unstarted tutorial, practiceId becomes undefined on a change of account,
      // even if the record holds an id.
      const isPracticeKnown = status === 'in_progress' || status === 'completed';
      setState({
        accountId,
        record,
        ...(!isSame && {
          practiceId: (isPracticeKnown && record.tutorialWorkflowId) || undefined,
          error: undefined,
          reviewedStepId: undefined,
          isWelcomeDismissed: storage.getItem(WELCOME_DISMISSED) !== null,
        }),
      });
      // Also needed when the merge changed nothing: it repeats a save that failed and starts
      // sending updates left in the stored record.
      store(accountId, record);
    },
  };
}
