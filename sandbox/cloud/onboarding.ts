/*
 * Keeps an account's tutorial progress and rewards by changing an `OnboardingRecord` in place.
 * `recordProgress` validates an update, skips it if its `mutationId` is known, finds or creates
 * the entry for that tutorial and version, and applies the action. Completion also grants the
 * tutorial's reward, if it has one.
 */
import { type Fields, Refusal } from '../http/call.ts';

const REWARD_OF_TUTORIAL: Record<string, string> = {
  'quickstart-image-to-video': 'cinematic-motion-starter-pack',
};

interface TutorialProgress {
  tutorialId: string;
  version: number;
  status: 'in_progress' | 'skipped' | 'completed';
  startedAt: string | null;
  skippedAt: string | null;
  completedAt: string | null;
  completedSteps: Record<string, string>;
  restartCount: number;
}

export interface OnboardingRecord {
  tutorials: TutorialProgress[];
  rewards: { rewardId: string; granted: boolean; grantedAt: string | null }[];
  /**
   * The ids of updates that were already applied, since a client repeats an update when its answer
   * was lost.
   */
  mutationIds: string[];
}

export const newOnboarding = (): OnboardingRecord => ({
  tutorials: [],
  rewards: [],
  mutationIds: [],
});

/** The part of the record that clients receive. */
export const onboardingAnswer = ({ tutorials, rewards }: OnboardingRecord) => ({
  tutorials,
  rewards,
});

export function recordProgress(record: OnboardingRecord, update: Fields) {
  const { tutorialId, version, action, mutationId, stepId } = update;
  if (typeof tutorialId !== 'string' || !tutorialId || !Number.isInteger(version)) {
    throw new Refusal(400, 'tutorialId and version are required');
  }
  if (typeof mutationId !== 'string' || !mutationId) {
    throw new Refusal(400, 'mutationId is required');
  }
  // A repeat returns quietly rather than failing, so the client can treat it as a success.
  if (record.mutationIds.includes(mutationId)) return;

  const tutorial = progressOf(record, tutorialId, Number(version));
  const now = new Date().toISOString();
  switch (action) {
    case 'started':
      Object.assign(tutorial, { status: 'in_progress', skippedAt: null });
      // `??=` keeps the first start time when a tutorial is started again.
      tutorial.startedAt ??= now;
      break;
    case 'step_completed':
      if (typeof stepId !== 'string' || !stepId) throw new Refusal(400, 'stepId is required');
      // A step completed twice keeps its first time.
      tutorial.completedSteps[stepId] ??= now;
      break;
    case 'skipped':
      Object.assign(tutorial, { status: 'skipped', skippedAt: now });
      break;
    case 'restarted':
      // The count is read before `Object.assign` runs, so the zero from `newProgress` does not
      // reset it: 1 becomes 2. Steps and other times are cleared.
      Object.assign(tutorial, newProgress(tutorialId, tutorial.version), {
        startedAt: now,
        restartCount: tutorial.restartCount + 1,
      });
      break;
    case 'completed':
      Object.assign(tutorial, { status: 'completed', completedAt: now });
      grantReward(record, tutorialId, now);
      break;
    default:
      throw new Refusal(400, `Unknown action ${action}`);
  }
  // Stored only after the switch, so an update that was refused with an error is not taken for an
  // applied one. The newest 200 ids stay; the 201st pushes out the oldest.
  record.mutationIds = [...record.mutationIds, mutationId].slice(-200);
}

/**
 * Each version has its own entry, so a new version starts from nothing.
 */
function progressOf(record: OnboardingRecord, tutorialId: string, version: number) {
  const known = record.tutorials.find(
    (one) => one.tutorialId === tutorialId && one.version === version,
  );
  if (known) return known;
  const fresh = newProgress(tutorialId, version);
  record.tutorials.push(fresh);
  return fresh;
}

const newProgress = (tutorialId: string, version: number): TutorialProgress => ({
  tutorialId,
  version,
  status: 'in_progress',
  startedAt: null,
  skippedAt: null,
  completedAt: null,
  completedSteps: {},
  restartCount: 0,
});

function grantReward({ rewards }: OnboardingRecord, tutorialId: string, grantedAt: string) {
  const rewardId = REWARD_OF_TUTORIAL[tutorialId];
  // A reward is granted once per record, even if the tutorial is completed again after a restart
  // or in another version.
  if (!rewardId || rewards.some((reward) => reward.rewardId === rewardId)) return;
  rewards.push({ rewardId, granted: true, grantedAt });
}
