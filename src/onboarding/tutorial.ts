import { createStore } from 'zustand/vanilla';
import type { Canvas } from '../document/store.ts';
import type { Project } from '../workflow/project.ts';
import { findReward, mergeServerProgress } from './merge-progress.ts';
import { createProgressSync } from './progress-sync.ts';
import { MORLY_STEPS, type TutorialStepId } from './quickstart.ts';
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
  /** The practice canvas, until somebody has left the lesson or made it a canvas like any other. */
  practiceId: string | undefined;
  /** Why the last start or end of a lesson came to nothing. */
  error: string | undefined;
  /** A step that is done already and looked at once more. */
  reviewedStepId: TutorialStepId | undefined;
  isWelcomeDismissed: boolean;
  isStarting: boolean;
}

interface Surroundings {
  canvas: Canvas;
  project: Pick<Project, 'store' | 'save' | 'open' | 'startNew' | 'createEmpty'>;
  storage: RecordStorage;
  sendProgress(update: OnboardingProgressUpdate): Promise<Record<string, unknown>>;
  track(event: TutorialEvent, place: TutorialPlace | ''): void;
  /** Says what could not be done. */
  tell(sentence: string): void;
}

export type TutorialGuide = ReturnType<typeof createTutorialGuide>;

/** Leads an account through the tutorial, on a canvas of its own that holds nobody's work. */
export function createTutorialGuide({
  canvas,
  project,
  storage,
  sendProgress,
  track,
  tell,
}: Surroundings) {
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
    const { accountId, record, reviewedStepId } = getState();
    const changed = change(record);
    if (changed === record) return;
    const isSameStep = changed.state.currentStepId === record.state.currentStepId;
    setState({ record: changed, reviewedStepId: isSameStep ? reviewedStepId : undefined });
    if (accountId) saveTutorialRecord(storage, accountId, changed);
    sync.follow(accountId, changed.pendingServerUpdates[0]);
  }

  type Update = Pick<OnboardingProgressUpdate, 'action' | 'stepId'>;

  /** False when the action doesn't fit how things stand. */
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

  /** Opens the practice canvas that there is; false when there is nothing on it to go on with. */
  async function reopen(practiceId: string) {
    const isOpen = canvas.getState().workflowId === practiceId;
    if (!isOpen && !(await project.open(practiceId))) return false;
    const isBegun = progress().completedStepIds.includes('image_node_created');
    return !(isBegun && canvas.getState().nodes.length === 0);
  }

  async function createPracticeCanvas(isRestart: boolean) {
    const { restartCount } = progress();
    const number = isRestart ? ` ${restartCount + 2}` : '';
    try {
      const id = await project.createEmpty(`Quickstart · Hummingbird${number}`);
      return id && (await project.open(id)) ? id : undefined;
    } catch (error) {
      console.error('Failed to create the practice canvas:', error);
      return undefined;
    }
  }

  async function start(isRestartWanted: boolean) {
    setState({ error: undefined });
    const { accountId, record } = getState();
    if (!accountId || project.store.getState().isOpening) return;
    const { status } = record.state;
    const known = record.tutorialWorkflowId ?? getState().practiceId;
    const isUnderWay = status === 'in_progress' || status === 'skipped';
    let isRestart = isRestartWanted || (isUnderWay && !known);

    const open = canvas.getState();
    const isOwnWork = open.nodes.length > 0 && !(known && open.workflowId === known);
    if (isOwnWork && canvas.hasUnsavedChanges() && !(await project.save())) return fail(SAVE_FIRST);
    const left = canvas.getState().workflowId;
    if (left && left !== known) changeRecord((own) => ({ ...own, previousWorkflowId: left }));

    if (!isRestart && isUnderWay && known) {
      if (await reopen(known)) {
        setState({ practiceId: known });
        if (status === 'skipped') resume();
        return;
      }
      isRestart = true;
    }

    const practiceId = await createPracticeCanvas(isRestart);
    if (!practiceId) return fail(NOT_CREATED);
    changeRecord((before) => ({
      ...before,
      tutorialWorkflowId: practiceId,
      tutorialImageNodeId: null,
      tutorialVideoNodeId: null,
    }));
    setState({ practiceId, reviewedStepId: undefined });
    if (isRestart) {
      track('restarted', '');
      apply({ type: 'restart', at: now() }, { action: 'restarted' });
    } else if (status === 'skipped') resume();
    else if (status === 'not_started') {
      track('started', '');
      apply({ type: 'start', at: now() }, { action: 'started' });
    }
  }

  function resume() {
    track('started', '');
    apply({ type: 'resume' }, { action: 'started' });
  }

  async function startTutorial(isRestart = false) {
    if (getState().isStarting) return;
    setState({ isStarting: true });
    try {
      await start(isRestart);
    } finally {
      setState({ isStarting: false });
    }
  }

  /** From now on it is a canvas like any other. */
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

    /** Whose lessons they are, with what the account service knows of them. */
    follow(accountId: string | undefined, onboarding: unknown) {
      const known = getState();
      const isSame = accountId === known.accountId;
      const own = isSame ? known.record : loadTutorialRecord(storage, accountId ?? '');
      const record = accountId ? mergeServerProgress(own, onboarding) : createTutorialRecord();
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
      if (accountId) saveTutorialRecord(storage, accountId, record);
      sync.follow(accountId, record.pendingServerUpdates[0]);
    },

    noteNodes: (nodes: Pick<TutorialRecord, 'tutorialImageNodeId' | 'tutorialVideoNodeId'>) =>
      changeRecord((record) => ({ ...record, ...nodes })),

    reviewStep: (reviewedStepId: TutorialStepId | undefined) => setState({ reviewedStepId }),

    dismissWelcome: () => setState({ isWelcomeDismissed: true }),

    /** Back to where the person was before; the lesson waits as it is. */
    async exitTutorial() {
      setState({ error: undefined });
      const isUnsaved =
        progress().status === 'in_progress' && isPracticing() && canvas.hasUnsavedChanges();
      if (isUnsaved && !(await project.save())) return fail(NOT_SAVED);
      setState({ practiceId: undefined, reviewedStepId: undefined });
      const { previousWorkflowId } = getState().record;
      if (!previousWorkflowId || !(await project.open(previousWorkflowId))) {
        await project.startNew();
      }
    },
  };
}

const now = () => new Date().toISOString();
