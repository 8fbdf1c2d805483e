/*
 * Moves the person between their own canvas and the practice canvas, and keeps the lesson's record
 * in line with that. A start saves the open work, then reopens the known practice canvas or
 * creates a new one, and only then changes the progress. An exit goes back to the noted project or
 * to a new canvas. Both wait for other work, so they run one at a time and check after waiting
 * that the account is still the same.
 */
import type { Canvas } from '../document/store.ts';
import type { Project } from '../workflow/project.ts';
import type { LessonProgress } from './progress/lesson-progress.ts';
import type { TutorialAction, TutorialState } from './progress/tutorial-state.ts';
import { now, type TrackTutorial, type TutorialStore } from './progress/tutorial-store.ts';

const SAVE_FIRST = 'Save this canvas before starting the tutorial. Your work was not replaced.';
const NOT_CREATED = 'The tutorial canvas could not be created. Your current canvas is unchanged.';
const NOT_SAVED = 'The tutorial could not be saved. It is still open so your progress is not lost.';

export interface PracticeDependencies {
  canvas: Canvas;
  project: Pick<Project, 'store' | 'save' | 'tryToOpen' | 'startNew' | 'createEmpty'>;
  track: TrackTutorial;
  /** Shows an error to the person. */
  tell(sentence: string): void;
}

/** Opens the practice canvas for a lesson, and the person's own canvas afterwards. */
export function createPracticeCanvas(
  { getState, setState }: TutorialStore,
  { changeRecord, apply }: LessonProgress,
  { canvas, project, track, tell }: PracticeDependencies,
) {
  const progress = () => getState().record.state;
  let moving: Promise<unknown> = Promise.resolve();

  function fail(error: string) {
    setState({ error });
    tell(error);
  }

  // Both ids must agree, so opening another project pauses the practice without clearing
  // practiceId.
  const isPracticing = () => {
    const { practiceId } = getState();
    return practiceId !== undefined && canvas.getState().workflowId === practiceId;
  };

  /** The way out of the lesson leads to the project from which one has come. */
  function noteWayBack(left: string | undefined, practiceId: string | undefined) {
    if (left && left !== practiceId) changeRecord((own) => ({ ...own, previousWorkflowId: left }));
  }
  // The lesson may also be opened from the list of projects.
  canvas.subscribe(({ workflowId }, before) => {
    if (isPracticing()) noteWayBack(before.workflowId, workflowId);
  });

  const hasUnsavedWork = (practiceId: string | undefined) => {
    const { workflowId } = canvas.getState();
    // The practice canvas doesn't count as the person's work, so its changes don't force a save
    // before a start.
    const isPractice = practiceId && workflowId === practiceId;
    return !isPractice && canvas.hasUnsavedChanges();
  };

  /** Opens the existing practice canvas. Returns whether the lesson can continue there. */
  async function reopen(practiceId: string): Promise<'yes' | 'no' | 'not now'> {
    if (canvas.getState().workflowId !== practiceId) {
      const opened = await project.tryToOpen(practiceId);
      // 'no' makes the caller create another canvas, so it is given only when this one can't be
      // used. With other failures the canvas may still exist, and the start just stops.
      if (opened === 'gone' || opened === 'damaged') return 'no';
      if (opened !== 'open') return 'not now';
    }
    const isBegun = progress().completedStepIds.includes('image_node_created');
    // An empty canvas is normal before the first step. After it, the nodes on which the lesson
    // builds are gone, so it has to begin again.
    return isBegun && canvas.getState().nodes.length === 0 ? 'no' : 'yes';
  }

  async function create(isRestart: boolean) {
    const { restartCount } = progress();
    // The first canvas has no number. With a restartCount of 0, a restart makes number 2, and with
    // 1 it makes number 3.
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
    // Checked after each wait in a start. The two stores may change at different moments, so both
    // must still hold the account that asked.
    const isSameAccount = () =>
      getState().accountId === accountId && project.store.getState().accountId === accountId;
    const { status } = record.state;
    const known = record.tutorialWorkflowId ?? getState().practiceId;
    const isBegun = status === 'in_progress' || status === 'skipped';
    // A lesson that was begun without a known canvas can't be continued, so it starts over.
    let isRestart = isRestartWanted || (isBegun && !known);

    const isSaved = !hasUnsavedWork(known) || (await project.save());
    if (!isSameAccount()) return;
    if (!isSaved) return fail(SAVE_FIRST);
    // For a new canvas the subscription above can't note this, because practiceId is set only
    // after the canvas has opened.
    noteWayBack(canvas.getState().workflowId, known);

    if (!isRestart && known && status !== 'completed') {
      const canContinue = await reopen(known);
      if (!isSameAccount() || canContinue === 'not now') return;
      if (canContinue === 'yes') {
        setState({ practiceId: known });
        return begin(status);
      }
      // A lesson that was never begun gets a new canvas without being counted as a restart.
      isRestart = isBegun;
    }
    return startOnNewCanvas(isRestart, status, isSameAccount);
  }

  async function startOnNewCanvas(
    isRestart: boolean,
    status: TutorialState['status'],
    isSameAccount: () => boolean,
  ) {
    const practiceId = await create(isRestart);
    if (!isSameAccount()) return;
    if (!practiceId) return fail(NOT_CREATED);
    const opened = await project.tryToOpen(practiceId);
    // An opening that was overtaken isn't reported as an error. The record and the progress stay
    // as they are.
    if (!isSameAccount() || opened === 'overtaken') return;
    if (opened !== 'open') return fail(NOT_CREATED);
    // A restart stores its canvas only here, so if creating or opening fails, the record still
    // names the former one. The node ids belong to the former canvas and are cleared.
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

  function begin(status: TutorialState['status']) {
    // A lesson in progress just goes on, with no action applied and nothing tracked.
    if (status !== 'skipped' && status !== 'not_started') return;
    track('started', '');
    const action: TutorialAction =
      status === 'skipped' ? { type: 'resume' } : { type: 'start', at: now() };
    apply(action, { action: 'started' });
  }

  async function exit() {
    setState({ error: undefined });
    if (!isPracticing()) return;
    const { accountId, record } = getState();
    const { previousWorkflowId } = record;
    // Without a noted project the result counts as 'gone', so the exit leads to a new canvas.
    const opened = previousWorkflowId ? await project.tryToOpen(previousWorkflowId) : 'gone';
    const isLost = opened === 'gone' || opened === 'damaged' || opened === 'unreadable';
    if (isLost) await project.startNew();
    if (getState().accountId !== accountId) return;
    // If the practice canvas is still open with unsaved changes, practiceId is kept, so the lesson
    // goes on and the person sees the error.
    const isStuck = opened !== 'overtaken' && isPracticing() && canvas.hasUnsavedChanges();
    if (isStuck) return fail(NOT_SAVED);
    setState({ practiceId: undefined, reviewedStepId: undefined });
  }

  /** Runs starts and exits one after the other, so that the last request counts. */
  function runInOrder(move: () => Promise<void>) {
    const moved = moving.then(move);
    // The stored promise never rejects, so one failed move doesn't stop those after it. The caller
    // gets the other promise and still sees the error.
    moving = moved.catch(() => {});
    return moved;
  }

  return {
    isPracticing,

    async startTutorial(isRestart = false) {
      // A second start during the first is dropped and not queued. An exit is queued and runs
      // after it.
      if (getState().isStarting) return;
      setState({ isStarting: true });
      try {
        await runInOrder(() => start(isRestart));
      } finally {
        setState({ isStarting: false });
      }
    },

    /** Returns to the canvas that was open before. The lesson can be continued later. */
    exitTutorial: () => runInOrder(exit),

    /** Turns the practice canvas into an ordinary one. */
    releasePracticeCanvas() {
      // The nodes and the progress are left alone. If the lesson is in progress, the next start
      // finds no known canvas and therefore restarts on a new one.
      setState({ practiceId: undefined, reviewedStepId: undefined });
      changeRecord((record) => ({ ...record, tutorialWorkflowId: null }));
    },
  };
}
