import { createStore } from 'zustand/vanilla';
import type { Canvas } from '../document/store.ts';
import type { Project } from '../workflow/project.ts';
import { findReward, mergeServerTutorialRecord } from './progress/merge-progress.ts';
import { createProgressSync } from './progress/progress-sync.ts';
import {
  createTutorialRecord,
  enqueueTutorialServerUpdate,
  loadTutorialRecord,
  type OnboardingProgressUpdate,
  type RecordStorage,
  removeTutorialServerUpdate,
  saveTutorialRecord,
  type TutorialRecord,
} from './progress/tutorial-record.ts';
import {
  InvalidOnboardingTransitionError,
  reduceTutorialState,
  type TutorialAction,
} from './progress/tutorial-state.ts';
import { MORLY_STEPS, type TutorialStepId } from './quickstart.ts';

const SAVE_FIRST = 'Save this canvas before starting the tutorial. Your work was not replaced.';
const NOT_CREATED = 'The tutorial canvas could not be created. Your current canvas is unchanged.';
const NOT_SAVED = 'The tutorial could not be saved. It is still open so your progress is not lost.';

export type TutorialEvent =
  | 'started'
  | 'restarted'
  | 'step_viewed'
  | 'step_completed'
  | 'completed'
  | 'skipped'
  | 'dropped_off';
export type TutorialPlace = TutorialStepId | 'welcome' | 'blank_canvas';

export interface TutorialLife {
  accountId: string | undefined;
  record: TutorialRecord;
  /** The id of the practice canvas. Undefined once it has become an ordinary canvas. */
  practiceId: string | undefined;
  /** Why the last attempt to start or leave a lesson has failed. */
  error: string | undefined;
  /** The completed step that the person is looking at again. */
  reviewedStepId: TutorialStepId | undefined;
  isWelcomeDismissed: boolean;
  isStarting: boolean;
}

interface TutorialDependencies {
  canvas: Canvas;
  project: Pick<Project, 'store' | 'save' | 'tryToOpen' | 'startNew' | 'createEmpty'>;
  storage: RecordStorage;
  sendProgress(update: OnboardingProgressUpdate): Promise<Record<string, unknown>>;
  track(event: TutorialEvent, place: TutorialPlace | ''): void;
  /** Shows an error to the person. */
  tell(sentence: string): void;
}

export type TutorialGuide = ReturnType<typeof createTutorialGuide>;

/** Guides an account through the tutorial, on a practice canvas without the person's own work. */
export function createTutorialGuide({
  canvas,
  project,
  storage,
  sendProgress,
  track,
  tell,
}: TutorialDependencies) {
  const store = createStore<TutorialLife>(() => ({
    accountId: undefined,
    record: createTutorialRecord(),
    practiceId: undefined,
    error: undefined,
    reviewedStepId: undefined,
    isWelcomeDismissed: false,
    isStarting: false,
  }));
  const { getState, setState } = store;
  const progress = () => getState().record.state;
  let moving: Promise<unknown> = Promise.resolve();
  let isStored = false;

  const sync = createProgressSync({
    send: sendProgress,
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
    if (changed === record) return;
    const isSameStep = changed.state.currentStepId === record.state.currentStepId;
    // The message about a failed exit goes away when the person continues.
    setState({
      record: changed,
      ...(!isSameStep && { reviewedStepId: undefined, error: undefined }),
    });
    if (accountId) isStored = saveTutorialRecord(storage, accountId, changed);
    sync.follow(accountId, changed.pendingServerUpdates[0]);
  }

  type Update = Pick<OnboardingProgressUpdate, 'action' | 'stepId'>;

  /** Applies an action. Answers false when it doesn't fit the current state. */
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

  function fail(error: string) {
    setState({ error });
    tell(error);
  }

  const isPracticing = () => {
    const { practiceId } = getState();
    return practiceId !== undefined && canvas.getState().workflowId === practiceId;
  };

  function complete(stepId: TutorialStepId | null) {
    if (apply({ type: 'complete', at: now() }, { action: 'completed' })) {
      track('completed', stepId ?? '');
    }
  }

  function completeTutorialStep(stepId: TutorialStepId) {
    const { status, currentStepId } = progress();
    if (status !== 'in_progress' || currentStepId !== stepId) return;
    apply({ type: 'complete_step', at: now(), stepId }, { action: 'step_completed', stepId });
    track('step_completed', stepId);
    if (progress().currentStepId === null) complete(stepId);
  }

  function finishMorlyLater() {
    const { currentStepId } = progress();
    if (!MORLY_STEPS.includes(currentStepId)) return;
    if (apply({ type: 'finish_morly_later' })) complete(currentStepId);
  }

  /** Opens the existing practice canvas. Answers whether the lesson can continue there. */
  async function reopen(practiceId: string): Promise<'yes' | 'no' | 'not now'> {
    if (canvas.getState().workflowId !== practiceId) {
      const opened = await project.tryToOpen(practiceId);
      if (opened === 'gone' || opened === 'damaged') return 'no';
      if (opened !== 'open') return 'not now';
    }
    const isBegun = progress().completedStepIds.includes('image_node_created');
    return isBegun && canvas.getState().nodes.length === 0 ? 'no' : 'yes';
  }

  async function createPracticeCanvas(isRestart: boolean) {
    const { restartCount } = progress();
    const number = isRestart ? ` ${restartCount + 2}` : '';
    const id = crypto.randomUUID();
    // Stored before it is created, so that the next start finds it even if opening fails.
    if (!isRestart) changeRecord((record) => ({ ...record, tutorialWorkflowId: id }));
    try {
      return await project.createEmpty(`Quickstart · Hummingbird${number}`, id);
    } catch (error) {
      console.error('Failed to create the practice canvas:', error);
      return undefined;
    }
  }

  async function start(isRestartWanted: boolean) {
    setState({ error: undefined });
    const { accountId, record } = getState();
    if (!accountId || project.store.getState().isOpening) return;
    /** Whether the same account is still signed in. */
    const isTheirs = () =>
      getState().accountId === accountId && project.store.getState().accountId === accountId;
    const { status } = record.state;
    const known = record.tutorialWorkflowId ?? getState().practiceId;
    const isUnderWay = status === 'in_progress' || status === 'skipped';
    let isRestart = isRestartWanted || (isUnderWay && !known);

    const open = canvas.getState();
    const isOwnWork = open.nodes.length > 0 && !(known && open.workflowId === known);
    const isSafe = !isOwnWork || !canvas.hasUnsavedChanges() || (await project.save());
    if (!isTheirs()) return;
    if (!isSafe) return fail(SAVE_FIRST);
    const left = canvas.getState().workflowId;
    if (left && left !== known) changeRecord((own) => ({ ...own, previousWorkflowId: left }));

    if (!isRestart && known && status !== 'completed') {
      const goesOn = await reopen(known);
      if (!isTheirs() || goesOn === 'not now') return;
      if (goesOn === 'yes') {
        setState({ practiceId: known });
        return begin(status);
      }
      isRestart = isUnderWay;
    }

    const practiceId = await createPracticeCanvas(isRestart);
    if (!isTheirs()) return;
    if (!practiceId) return fail(NOT_CREATED);
    const opened = await project.tryToOpen(practiceId);
    if (!isTheirs() || opened === 'overtaken') return;
    if (opened !== 'open') return fail(NOT_CREATED);
    changeRecord((before) => ({
      ...before,
      tutorialWorkflowId: practiceId,
      tutorialImageNodeId: null,
      tutorialVideoNodeId: null,
    }));
    setState({ practiceId, reviewedStepId: undefined });
    if (!isRestart) return begin(status);
    track('restarted', '');
    apply({ type: 'restart', at: now() }, { action: 'restarted' });
  }

  function begin(status: TutorialRecord['state']['status']) {
    if (status !== 'skipped' && status !== 'not_started') return;
    track('started', '');
    const action: TutorialAction =
      status === 'skipped' ? { type: 'resume' } : { type: 'start', at: now() };
    apply(action, { action: 'started' });
  }

  /** Runs starts and exits one after the other, so that the last request counts. */
  function runInOrder(move: () => Promise<void>) {
    const moved = moving.then(move);
    moving = moved.catch(() => {});
    return moved;
  }

  async function startTutorial(isRestart = false) {
    if (getState().isStarting) return;
    setState({ isStarting: true });
    try {
      await runInOrder(() => start(isRestart));
    } finally {
      setState({ isStarting: false });
    }
  }

  async function exit() {
    setState({ error: undefined });
    if (!isPracticing()) return;
    const { accountId, record } = getState();
    const { previousWorkflowId } = record;
    const opened = previousWorkflowId ? await project.tryToOpen(previousWorkflowId) : 'gone';
    const isLost = opened === 'gone' || opened === 'damaged' || opened === 'unreadable';
    if (isLost) await project.startNew();
    if (getState().accountId !== accountId) return;
    const isStuck = opened !== 'overtaken' && isPracticing() && canvas.hasUnsavedChanges();
    if (isStuck) return fail(NOT_SAVED);
    setState({ practiceId: undefined, reviewedStepId: undefined });
  }

  /** Turns the practice canvas into an ordinary one. */
  function releasePracticeCanvas() {
    setState({ practiceId: undefined, reviewedStepId: undefined });
    changeRecord((record) => ({ ...record, tutorialWorkflowId: null }));
  }

  return {
    store,
    isPracticing,
    applyTutorialAction: apply,
    completeTutorialStep,
    finishMorlyLater,
    startTutorial,
    releasePracticeCanvas,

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
      const isPracticeKnown = status === 'in_progress' || status === 'completed';
      setState({
        accountId,
        record,
        ...(!isSame && {
          practiceId: (isPracticeKnown && record.tutorialWorkflowId) || undefined,
          error: undefined,
          reviewedStepId: undefined,
          isWelcomeDismissed: false,
        }),
      });
      if (accountId) isStored = saveTutorialRecord(storage, accountId, record);
      sync.follow(accountId, record.pendingServerUpdates[0]);
    },

    noteNodes: (nodes: Pick<TutorialRecord, 'tutorialImageNodeId' | 'tutorialVideoNodeId'>) =>
      changeRecord((record) => ({ ...record, ...nodes })),

    reviewStep: (reviewedStepId: TutorialStepId | undefined) => setState({ reviewedStepId }),

    dismissWelcome: () => setState({ isWelcomeDismissed: true }),

    /** Returns to the canvas that was open before. The lesson can be continued later. */
    exitTutorial: () => runInOrder(exit),
  };
}

const now = () => new Date().toISOString();
