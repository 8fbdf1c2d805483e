/*
 * Keeps a record of each canvas by reading its state from a file store, building a changed state
 * and writing that back. Nearly every change also appends a numbered entry to the state's list of
 * transitions, which tells what happened and why. Changes to the queue ledger are worked out by
 * functions of other modules and come back as a new ledger with the words for its entry, or as
 * undefined if there is nothing to save. The methods read, change and save without an await, so no
 * other change in this process can slip in between and be overwritten.
 */
import { randomUUID } from 'node:crypto';
import { fieldsOf, withoutUndefined } from '../../../shared/fields.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import type { AgentEventBus } from '../event-bus.ts';
import { addGeneration } from './generation-ledger.ts';
import { addQueueReceipt, addQueueSnapshot, type QueueReceipt } from './queue-ledger.ts';
import { createStateFiles } from './state-files.ts';
import { automaticReviewKey, normalizeWorkflowAgentState } from './workflow-agent-state-form.ts';
import type {
  LedgerChange,
  TakeReview,
  Transition,
  VideoProjectCapsule,
  WorkflowAgentState,
} from './workflow-agent-state-types.ts';

export type WorkflowAgentStates = ReturnType<typeof createWorkflowAgentStates>;

/**
 * The node is the one thing a caller must name, since recordTakeReview has defaults for the id,
 * verdict, reason, source and time.
 */
export type NewTakeReview = Partial<TakeReview> & Pick<TakeReview, 'nodeId'>;

const nowIso = () => new Date().toISOString();

/**
 * Stores the assistant's knowledge of each canvas, in one file per canvas. All functions return the
 * saved state. None throws, since a run continues even if its notes can't be saved.
 */
export function createWorkflowAgentStates({ folder, bus }: { folder: string; bus: AgentEventBus }) {
  const files = createStateFiles(folder);
  const getWorkflowAgentState = files.read;

  function saveWorkflowAgentState(state: WorkflowAgentState): WorkflowAgentState {
    // Listeners hear of the change only if the write gave back a state. Otherwise the caller gets
    // the unsaved state, so the run can go on with it.
    const saved = files.write(state);
    if (saved) bus.publishQueueChange(state.workflowId);
    return saved ?? state;
  }

  // Applies a ledger function to the current state. When that returns undefined, or the canvas has
  // no id, the state comes back as read, without a write, an event or a new revision.
  function changeLedger(
    workflowId: string,
    change: (state: WorkflowAgentState) => LedgerChange | undefined,
  ) {
    const state = getWorkflowAgentState(workflowId);
    const changed = workflowId ? change(state) : undefined;
    return changed ? saveWorkflowAgentState(withLedgerChange(state, changed)) : state;
  }

  return {
    getWorkflowAgentState,
    /** Saves a state. Read, change and save it without waiting in between. */
    saveWorkflowAgentState,

    resetWorkflowAgentConversationState(workflowId: string) {
      const state = getWorkflowAgentState(workflowId);
      // These fields belong to the conversation. The queue ledger, video projects and take reviews
      // aren't listed, so they are carried over from the old state.
      const forgotten = {
        activeGoal: '',
        lastConcreteRequest: '',
        loadedSkillIds: [],
        turnSkillIds: [],
        evidence: {},
      };
      const rest = normalizeWorkflowAgentState({ ...state, ...forgotten }, workflowId);
      return saveWorkflowAgentState(withTransition(rest, 'idle', 'new_conversation'));
    },

    /** Records the runs that an earlier process left unfinished. */
    recordHydratedRuns(runs: readonly { runId: string; workflowId: string }[]) {
      // Grouping gives each canvas one write and one transition, however many of its runs were
      // found.
      const runsOf = Map.groupBy(runs, ({ workflowId }) => workflowId);
      for (const [workflowId, hydrated] of runsOf) {
        if (!workflowId) continue;
        const state = getWorkflowAgentState(workflowId);
        const { hydratedRunIds } = state.streamRecovery;
        // Recording the same runs again must not add them twice. With a stored and a and b given,
        // only b is appended and named in the transition; with a alone, nothing is written.
        const known = new Set(hydratedRunIds);
        const runIds = hydrated.map(({ runId }) => runId).filter((runId) => !known.has(runId));
        if (!runIds.length) continue;
        state.streamRecovery.hydratedRunIds = [...hydratedRunIds, ...runIds];
        const reason = 'hydrated persisted agent runs';
        saveWorkflowAgentState(withTransition(state, 'recovering', reason, { runIds }));
      }
    },

    recordReplayCursor: files.noteCursor,

    recordLoadedSkill(workflowId: string, skillId: string, details: Record<string, unknown> = {}) {
      const state = getWorkflowAgentState(workflowId);
      // A skill counts once per conversation: loading it again adds no transition, and the new
      // details are dropped. The reset empties this list, so the skill can be recorded again
      // afterwards.
      if (state.loadedSkillIds.includes(skillId)) return state;
      state.loadedSkillIds.push(skillId);
      const reason = 'loaded trusted runtime skill';
      const told = { skillId, ...details };
      return saveWorkflowAgentState(withTransition(state, 'skill_loaded', reason, told));
    },

    recordQueueLedgerEntry: (workflowId: string, receipt: QueueReceipt) =>
      changeLedger(workflowId, ({ queueLedger }) => addQueueReceipt(queueLedger, receipt)),

    recordQueueSnapshot: (workflowId: string, snapshot: unknown) =>
      changeLedger(workflowId, ({ queueLedger }) => addQueueSnapshot(queueLedger, snapshot)),

    /** Records several generations, the oldest first, with a single write. */
    recordGenerationLedgerEntry(workflowId: string, ...generations: readonly GenerationJob[]) {
      const stored = getWorkflowAgentState(workflowId);
      // Each generation is applied to the ledger that the one before it left, which is why their
      // order matters. Every real change adds its own transition: if two of three generations
      // change something, the revision rises by two, but the file is written once.
      const state = generations.reduce((current, generation) => {
        const change = addGeneration(current.queueLedger, generation);
        return change ? withLedgerChange(current, change) : current;
      }, stored);
      // The reduction hands back the very same object if no generation changed anything, so
      // comparing identity is enough to skip the write.
      return state === stored ? stored : saveWorkflowAgentState(state);
    },

    upsertVideoProjectState(workflowId: string, givenId: string, patch: unknown) {
      const state = getWorkflowAgentState(workflowId);
      // A blank id starts a new project, so a caller that wants to update one has to pass the id
      // it was saved under.
      const projectId = givenId.trim() || `project-${randomUUID()}`;
      // A plain lookup would also find inherited members, so an id such as "constructor" would
      // seem to be a stored project.
      const stored = Object.hasOwn(state.videoProjects, projectId)
        ? state.videoProjects[projectId]
        : undefined;
      // The order of the spreads matters: the patch wins over the stored fields, but can't set the
      // id, revision or time, which come last. The merge is shallow, so a nested object in the
      // patch replaces the stored one. A missing or non-numeric revision counts as 0, so a new
      // project gets 1, and 4 becomes 5.
      const capsule: VideoProjectCapsule = {
        ...stored,
        ...fieldsOf(patch),
        projectId,
        stateRevision: (Number(stored?.stateRevision) || 0) + 1,
        updatedAt: nowIso(),
      };
      const videoProjects = { ...state.videoProjects, [projectId]: capsule };
      const reason = 'updated durable video project capsule';
      return saveWorkflowAgentState(
        withTransition({ ...state, videoProjects }, 'video_project_updated', reason, { projectId }),
      );
    },

    recordTakeReview(workflowId: string, given: NewTakeReview) {
      const state = getWorkflowAgentState(workflowId);
      // The given fields override the defaults. Those that are undefined are removed first, or
      // they would wipe out a default.
      const review: TakeReview = {
        reviewId: randomUUID(),
        verdict: 'needs_human_review',
        reason: 'Recorded after generation completion for durable follow-up.',
        source: 'automatic',
        createdAt: nowIso(),
        ...withoutUndefined(given),
      };
      // A review without a key is not compared with the others and is simply appended.
      const key = automaticReviewKey(review);
      const known = key && state.takeReviews.find((other) => automaticReviewKey(other) === key);
      if (known) {
        // A repeated automatic review replaces the known one and moves to the end of the list. New
        // values win, and fields that only the old one has are kept. No transition is added, so
        // the revision stays as it is.
        const others = state.takeReviews.filter((other) => other !== known);
        const takeReviews = [...others, { ...known, ...review }];
        return saveWorkflowAgentState({ ...state, takeReviews });
      }
      const takeReviews = [...state.takeReviews, review];
      const { reviewId, nodeId, verdict } = review;
      const reason = 'recorded generated take review';
      const told = { reviewId, nodeId, verdict };
      return saveWorkflowAgentState(
        withTransition({ ...state, takeReviews }, 'take_review_recorded', reason, told),
      );
    },

    /** Writes everything that is still waiting, before the process ends. */
    close: files.writeCursors,
  };
}

const withLedgerChange = (
  state: WorkflowAgentState,
  { queueLedger, phase, reason, details }: LedgerChange,
) => withTransition({ ...state, queueLedger }, phase, reason, details);

/**
 * Returns a copy with one more transition and leaves the given state and its list untouched, which
 * recordGenerationLedgerEntry relies on. The machine and its newest entry share a revision: after
 * 7, both say 8.
 */
function withTransition(
  state: WorkflowAgentState,
  phase: string,
  reason: string,
  details: Record<string, unknown> = {},
): WorkflowAgentState {
  const revision = state.stateMachine.revision + 1;
  const transition: Transition = { revision, phase, reason, details, createdAt: nowIso() };
  const transitions = [...state.stateMachine.transitions, transition];
  return { ...state, stateMachine: { revision, phase, transitions } };
}
