/*
 * Brings a stored or just changed canvas state into one fixed shape, so that other code can use
 * its fields without checking them. Nested parts are first read as objects, then their texts and
 * lists are filtered, shortened and freed of repetitions. The state files do this on reading as
 * well as on writing, so the result has to be valid input again.
 */
import { isFinishedJobStatus } from '../../../shared/agent/queue-ledger.ts';
import { isUserRejection } from '../../../shared/agent/tool-error-text.ts';
import { asObject, type Fields, fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import type {
  FailedTool,
  LedgerRun,
  QueueLedger,
  TakeReview,
  ToolSummary,
  Transition,
  VideoProjectCapsule,
  WorkflowAgentState,
} from './workflow-agent-state-types.ts';

const MOST_TRANSITIONS = 100;
const MOST_LEDGER_EVENTS = 200;
/**
 * Repeated reviews are removed before this cut, so they don't take up places.
 */
const MOST_REVIEWS = 100;
/**
 * Counts finished runs only. Unfinished ones stay, however old they are.
 */
const MOST_ENDED_RUNS = 200;

/** The state with all its fields, each limited in size. Other stored fields are kept. */
export function normalizeWorkflowAgentState(
  stored: unknown,
  workflowId: string,
): WorkflowAgentState {
  const state = objectOf(stored);
  const machine = objectOf(state.stateMachine);
  const ledger = objectOf(state.queueLedger);
  const recovery = objectOf(state.streamRecovery);
  const evidence = objectOf(state.evidence);
  // The spread comes first, so that unknown fields survive while the checked ones replace what was
  // stored. The workflowId of the caller also wins over a stored one.
  return {
    ...state,
    version: 1,
    workflowId,
    activeGoal: textOf(state.activeGoal),
    lastConcreteRequest: textOf(state.lastConcreteRequest),
    loadedSkillIds: textsOf(state.loadedSkillIds),
    turnSkillIds: textsOf(state.turnSkillIds),
    stateMachine: {
      revision: Number.isFinite(machine.revision) ? Number(machine.revision) : 0,
      phase: textOf(machine.phase) || 'idle',
      transitions: listOf<Transition>(machine.transitions).slice(-MOST_TRANSITIONS),
    },
    queueLedger: forgetOldRuns({
      ...ledger,
      runs: listOf(ledger.runs),
      jobs: listOf(ledger.jobs),
      events: listOf<Fields>(ledger.events).slice(-MOST_LEDGER_EVENTS),
    }),
    videoProjects: objectOf(state.videoProjects) as Record<string, VideoProjectCapsule>,
    takeReviews: withoutRepeatedReviews(listOf<TakeReview>(state.takeReviews)).slice(-MOST_REVIEWS),
    streamRecovery: {
      hydratedRunIds: textsOf(recovery.hydratedRunIds),
      lastReplayEventIds: objectOf(recovery.lastReplayEventIds) as Record<string, string>,
    },
    evidence: {
      ...evidence,
      createdNodeIds: textEntriesOf(evidence.createdNodeIds),
      latestCreatedNodeIds: textsOf(evidence.latestCreatedNodeIds),
      queuedNodeIds: textsOf(evidence.queuedNodeIds),
      graphEdges: normalizeGraphEdges(evidence.graphEdges),
      failedTools: listOf<FailedTool>(evidence.failedTools).filter(
        ({ error }) => !isUserRejection(error),
      ),
      latestToolSummaries: listOf<ToolSummary>(evidence.latestToolSummaries),
    },
  };
}

/**
 * Removes the oldest finished runs, since the whole ledger is read and written with each change.
 */
function forgetOldRuns(ledger: QueueLedger): QueueLedger {
  const timeOf = ({ updatedAt }: LedgerRun) => textOf(updatedAt);
  // The filter makes a copy, so reversing and sorting leave the ledger's own order alone. Sorting
  // is stable, so of runs with equal times the one listed later counts as newer. With 250 finished
  // runs, the 50 oldest remain after the slice.
  const old = ledger.runs
    .filter(({ status }) => isFinishedJobStatus(status))
    .reverse()
    .sort((a, b) => timeOf(b).localeCompare(timeOf(a)))
    .slice(MOST_ENDED_RUNS);
  // An earlier forgottenUntil stays in place here, as part of the ledger.
  if (!old[0]) return ledger;
  // Jobs go together with their run, or they would be left without one. The list is sorted from
  // new to old, so its first entry has the latest time that was forgotten.
  const forgotten = new Set(old.map(({ runId }) => runId));
  return {
    ...ledger,
    runs: ledger.runs.filter(({ runId }) => !forgotten.has(runId)),
    jobs: ledger.jobs.filter(({ runId }) => !forgotten.has(runId)),
    forgottenUntil: timeOf(old[0]),
  };
}

/**
 * Converts edges from the forms that tools and models use. Duplicates and edges from a node to
 * itself are removed.
 */
function normalizeGraphEdges(edges: unknown) {
  const known = new Map<string, { sourceId: string; targetId: string }>();
  for (const edge of listOf(edges).map(fieldsOf)) {
    const sourceId = endOf(edge.sourceId, edge.parentId, edge.source);
    const targetId = endOf(edge.targetId, edge.childId, edge.target);
    // As JSON, two different pairs of ids can't give the same key, whatever characters they
    // contain.
    const key = JSON.stringify([sourceId, targetId]);
    if (!sourceId || !targetId || sourceId === targetId || known.has(key)) continue;
    known.set(key, { sourceId, targetId });
  }
  return [...known.values()];
}

/**
 * The first filled text wins. A source of { nodeId: 'b' } gives 'b', and a plain 'a' gives 'a'.
 */
const endOf = (id: unknown, relation: unknown, end: unknown) =>
  [id, relation, fieldsOf(end).nodeId, end].find(isFilledText);

/** A key for automatic reviews, by which a repeated one replaces the first. */
export const automaticReviewKey = ({ source, nodeId, resultUrl }: TakeReview) =>
  source === 'automatic_generation_completion' && nodeId && resultUrl
    ? `${source}:${nodeId}:${resultUrl}`
    : undefined;

/**
 * Keeps the last review of each key, at its later position, and all reviews without a key. Keys of
 * k, undefined, k leave the second and third review.
 */
function withoutRepeatedReviews(reviews: TakeReview[]) {
  const keys = reviews.map(automaticReviewKey);
  return reviews.filter((_, index) => !keys[index] || keys.lastIndexOf(keys[index]) === index);
}

const objectOf = (value: unknown) => asObject(value) ?? {};

const isFilledText = (value: unknown): value is string => Boolean(textOf(value));

/** The non-empty texts of a list, without duplicates. */
export const textsOf = (value: unknown) => [...new Set(listOf(value).filter(isFilledText))];

/**
 * Drops single entries that aren't text, such as { lost: 3 }, and keeps the rest.
 */
const textEntriesOf = (value: unknown) =>
  Object.fromEntries(
    Object.entries(objectOf(value)).filter(
      (entry): entry is [string, string] => isFilledText(entry[0]) && isFilledText(entry[1]),
    ),
  );
