/*
 * Joins the live tutorial record with the fixed quickstart definition and hands both to React as
 * props. Continuing calls startTutorial without an argument, while replaying and restarting share
 * one call with true.
 */
import type { TutorialsTabProps } from '../screens/settings/tutorials/TutorialsTab.tsx';
import { tutorial, useTutorial } from './index.ts';
import { QUICKSTART_TUTORIAL } from './quickstart.ts';

const { id: tutorialId, version, steps } = QUICKSTART_TUTORIAL;
const required = steps.filter((step) => step.required);

const restart = () => void tutorial.startTutorial(true);
const ways = {
  onContinueTutorial: () => void tutorial.startTutorial(),
  onReplayTutorial: restart,
  onRestartTutorial: restart,
};

/** The progress and the actions that the settings window shows for the tutorials. */
export function useTutorialView(): TutorialsTabProps {
  const { status, rewardStatus, completedStepIds } = useTutorial(({ record }) => record.state);
  // Counted from the required steps, so optional or unknown ids in the record can't push it past
  // the total.
  const completedStepCount = required.filter(({ id }) => completedStepIds.includes(id)).length;
  const requiredStepCount = required.length;
  const progress = { status, completedStepCount, requiredStepCount, rewardStatus };
  return { tutorialView: { tutorialId, version, ...progress }, ...ways };
}
