import { asObject, stringOf } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { isTutorialStep, QUICKSTART_TUTORIAL, type Tutorial } from '../quickstart.ts';
import {
  createInitialTutorialState,
  MORLY_LESSON_STATUSES,
  REWARD_STATUSES,
  TUTORIAL_STATUSES,
  type TutorialState,
} from './tutorial-state.ts';

/** A step of the progress that has not reached the account service yet. */
export interface OnboardingProgressUpdate {
  /** Sent with the update, so that the service counts a repeated one only once. */
  id: string;
  action: 'started' | 'step_completed' | 'skipped' | 'restarted' | 'completed';
  stepId?: string;
  createdAt: string;
}

/** The stored progress of an account on this device. */
export interface TutorialRecord {
  schemaVersion: 1;
  state: TutorialState;
  /** The unsent updates, the oldest first. */
  pendingServerUpdates: readonly OnboardingProgressUpdate[];
  /** The id of the practice canvas. */
  tutorialWorkflowId?: string | null;
  /** The id of the canvas that was open before the lesson. */
  previousWorkflowId?: string | null;
  tutorialImageNodeId?: string | null;
  tutorialVideoNodeId?: string | null;
}

export type RecordStorage = Pick<Storage, 'getItem' | 'setItem'>;

export const createTutorialRecord = (tutorial: Tutorial = QUICKSTART_TUTORIAL): TutorialRecord => ({
  schemaVersion: 1,
  state: createInitialTutorialState(tutorial),
  pendingServerUpdates: [],
});

const isTextOrNull = (value: unknown) => value === null || stringOf(value) !== undefined;
const isOneOf = (values: readonly unknown[], value: unknown) => values.includes(value);

/** Reads a stored record; null when it is invalid or belongs to another version of the tutorial. */
export function parseTutorialRecord(
  text: string,
  tutorial: Tutorial = QUICKSTART_TUTORIAL,
): TutorialRecord | null {
  const record = asObject(parseJson(text));
  const state = asObject(record?.state);
  if (!record || !state || record.schemaVersion !== 1) return null;
  const { completedStepIds, currentStepId } = state;
  const isValid =
    state.tutorialId === tutorial.id &&
    state.version === tutorial.version &&
    isOneOf(TUTORIAL_STATUSES, state.status) &&
    isOneOf(MORLY_LESSON_STATUSES, state.morlyLessonStatus) &&
    isOneOf(REWARD_STATUSES, state.rewardStatus) &&
    Array.isArray(completedStepIds) &&
    completedStepIds.every((id) => isTutorialStep(id, tutorial)) &&
    (currentStepId === null || isTutorialStep(currentStepId, tutorial)) &&
    [state.startedAt, state.skippedAt, state.completedAt, state.rewardGrantedAt].every(
      isTextOrNull,
    ) &&
    Number.isInteger(state.restartCount) &&
    [
      record.tutorialWorkflowId,
      record.previousWorkflowId,
      record.tutorialImageNodeId,
      record.tutorialVideoNodeId,
    ].every((id) => id === undefined || isTextOrNull(id)) &&
    Array.isArray(record.pendingServerUpdates);
  return isValid ? (record as unknown as TutorialRecord) : null;
}

const keyOf = (accountId: string, tutorialId: string, version: number) =>
  `morlavex.onboarding.${[accountId, tutorialId].map((id) => encodeURIComponent(id.trim())).join('.')}.v${version}`;

export function loadTutorialRecord(
  storage: RecordStorage,
  accountId: string,
  tutorial: Tutorial = QUICKSTART_TUTORIAL,
): TutorialRecord {
  const fresh = createTutorialRecord(tutorial);
  if (!accountId.trim()) return fresh;
  try {
    const stored = storage.getItem(keyOf(accountId, tutorial.id, tutorial.version));
    return (stored && parseTutorialRecord(stored, tutorial)) || fresh;
  } catch {
    return fresh;
  }
}

/** Stores the record. Answers false when that has failed, so that it exists only in memory. */
export function saveTutorialRecord(
  storage: RecordStorage,
  accountId: string,
  record: TutorialRecord,
) {
  if (!accountId.trim()) return false;
  const { tutorialId, version } = record.state;
  try {
    storage.setItem(keyOf(accountId, tutorialId, version), JSON.stringify(record));
    return true;
  } catch {
    return false;
  }
}

export function enqueueTutorialServerUpdate(
  record: TutorialRecord,
  update: OnboardingProgressUpdate,
): TutorialRecord {
  const { pendingServerUpdates } = record;
  if (pendingServerUpdates.some(({ id }) => id === update.id)) return record;
  return { ...record, pendingServerUpdates: [...pendingServerUpdates, update] };
}

export const removeTutorialServerUpdate = (
  record: TutorialRecord,
  updateId: string,
): TutorialRecord => ({
  ...record,
  pendingServerUpdates: record.pendingServerUpdates.filter(({ id }) => id !== updateId),
});
