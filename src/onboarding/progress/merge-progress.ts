import { type Fields, fieldsOf, listOf, stringOf, timeTextOf } from '../../../shared/fields.ts';
import { QUICKSTART_TUTORIAL, type Tutorial, type TutorialStepId } from '../quickstart.ts';
import type { OnboardingProgressUpdate, TutorialRecord } from './tutorial-record.ts';
import { firstOpenStep, TUTORIAL_STATUSES, type TutorialState } from './tutorial-state.ts';

/** The tutorial's reward in the account service's answer; undefined when it isn't mentioned. */
export function findReward(onboarding: unknown, { rewardId }: Tutorial = QUICKSTART_TUTORIAL) {
  const rewards = listOf(fieldsOf(onboarding).rewards).map(fieldsOf);
  const found = rewards.find((reward) => reward.rewardId === rewardId);
  return found && { isGranted: found.granted === true, grantedAt: stringOf(found.grantedAt) };
}

/**
 * Merges the progress from the account service, which includes other devices. Progress that has not been
 * sent yet is kept.
 */
export function mergeServerTutorialRecord(
  record: TutorialRecord,
  onboarding: unknown,
  tutorial: Tutorial = QUICKSTART_TUTORIAL,
): TutorialRecord {
  const entry = listOf(fieldsOf(onboarding).tutorials)
    .map(fieldsOf)
    .find(({ tutorialId, version }) => tutorialId === tutorial.id && version === tutorial.version);
  const reward = findReward(onboarding, tutorial);
  if (!entry && !reward) return record;

  const { state } = record;
  const rewarded = {
    ...(reward?.isGranted && { rewardStatus: 'granted' as const }),
    ...(reward?.grantedAt && { rewardGrantedAt: reward.grantedAt }),
  };
  const theirs = readEntry(entry);
  const { status, startedAt, skippedAt, completedAt, completedSteps, restartCount } = theirs;
  const known = tutorial.steps.flatMap(({ id }) => (completedSteps[id] ? [id] : []));
  if (isOwnNewer(record, theirs, known.length)) {
    return { ...record, state: { ...state, ...rewarded } };
  }

  // After a restart on another device, there are no completed steps yet.
  const isTheirs = known.length > 0 || restartCount > state.restartCount;
  const completed = isTheirs ? known : state.completedStepIds;
  const merged = status ?? latestOf({ startedAt, skippedAt, completedAt }) ?? state.status;
  return {
    ...record,
    pendingServerUpdates: [],
    state: {
      ...state,
      status: merged,
      currentStepId: merged === 'completed' ? null : firstOpenStep(completed, tutorial),
      completedStepIds: completed,
      stepCompletedAt: isTheirs ? completedSteps : state.stepCompletedAt,
      startedAt: startedAt ?? state.startedAt,
      skippedAt: skippedAt ?? state.skippedAt,
      completedAt: completedAt ?? state.completedAt,
      restartCount: Math.max(restartCount, state.restartCount),
      ...(completedSteps.morly_nodes_created_and_connected && { morlyLessonStatus: 'completed' }),
      ...rewarded,
    },
  };
}

type Entry = ReturnType<typeof readEntry>;

/** Whether the answer of the account service lacks something that was done on this device. */
function isOwnNewer(
  { state, pendingServerUpdates }: TutorialRecord,
  { status, startedAt, skippedAt, completedAt, completedSteps, restartCount }: Entry,
  knownSteps: number,
) {
  // After a crash, the record may be some seconds old, and call updates unsent that have arrived.
  const hasArrived = ({ action, stepId }: OnboardingProgressUpdate) =>
    restartCount === state.restartCount &&
    ((action === 'started' && startedAt !== null) ||
      (action === 'completed' && completedAt !== null) ||
      (action === 'step_completed' && completedSteps[stepId as TutorialStepId] !== undefined));
  if (!pendingServerUpdates.every(hasArrived)) return true;
  if (state.status === 'not_started') return false;
  const hasBegun =
    startedAt || skippedAt || completedAt || (status !== undefined && status !== 'not_started');
  if (!hasBegun || restartCount < state.restartCount) return true;
  // A repeated lesson still has the time at which it was finished first.
  const isRepeated = completedAt && !state.completedAt && status !== 'completed';
  if (state.status === 'in_progress' && isRepeated) return true;
  return (
    restartCount === state.restartCount &&
    (knownSteps < state.completedStepIds.length || (state.status === 'completed' && !completedAt))
  );
}

function readEntry(entry: Fields | undefined) {
  const { status, completedSteps, restartCount } = fieldsOf(entry);
  const timeOf = (name: string) => timeTextOf(entry?.[name]) ?? null;
  const times = { startedAt: timeOf('startedAt'), skippedAt: timeOf('skippedAt') };
  return {
    status: TUTORIAL_STATUSES.find((known) => known === status),
    ...times,
    completedAt: timeOf('completedAt'),
    completedSteps: fieldsOf(completedSteps) as TutorialState['stepCompletedAt'],
    restartCount: Number.isInteger(restartCount) ? Number(restartCount) : 0,
  };
}

type Times = Record<'startedAt' | 'skippedAt' | 'completedAt', string | null>;

/** The status by the latest of these times, for an entry without a status. */
function latestOf({ startedAt, skippedAt, completedAt }: Times) {
  const [latest] = [
    { at: completedAt, status: 'completed' as const },
    { at: skippedAt, status: 'skipped' as const },
    { at: startedAt, status: 'in_progress' as const },
  ]
    .filter(({ at }) => at)
    .sort((one, other) => Date.parse(other.at ?? '') - Date.parse(one.at ?? ''));
  return latest?.status;
}
