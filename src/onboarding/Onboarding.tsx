import { useEffect } from 'react';
import { useStore } from 'zustand';
import { session } from '../session/index.ts';
import { trackTutorialStep, tutorial, useTutorial } from './index.ts';
import { watchTutorialSteps } from './lesson/step-watchers.ts';
import { TutorialCoach } from './lesson/TutorialCoach.tsx';
import { BlankCanvasCard } from './offers/BlankCanvasCard.tsx';
import { TutorialsNotice } from './offers/TutorialsNotice.tsx';
import { seedStarterPackBlueprint } from './starter-pack.ts';

/** Leads newcomers to a first film, and everybody who wants it once more. */
export function Onboarding({ accountId }: { accountId: string | undefined }) {
  const onboarding = useStore(session.store, (state) => state.session?.onboarding);
  // First of all: the step that a lesson goes on with is seen as well.
  useEffect(trackViews, []);
  useEffect(() => watchTutorialSteps(tutorial), []);
  useEffect(() => tutorial.follow(accountId, onboarding), [accountId, onboarding]);
  // Whoever signs in next is neither told of these lessons nor given their progress.
  useEffect(() => () => tutorial.follow(undefined), []);
  const isRewarded = useTutorial(
    (life) => life.accountId === accountId && life.record.state.rewardStatus === 'granted',
  );
  useEffect(() => {
    if (isRewarded) seedStarterPackBlueprint(accountId);
  }, [isRewarded, accountId]);
  return (
    <>
      <TutorialCoach />
      <BlankCanvasCard />
      <TutorialsNotice />
    </>
  );
}

/** Tells of each step that somebody comes to. */
function trackViews() {
  const stepOf = ({ record: { state } }: ReturnType<typeof tutorial.store.getState>) =>
    state.status === 'in_progress' ? state.currentStepId : null;
  return tutorial.store.subscribe((life, before) => {
    const step = stepOf(life);
    if (step && step !== stepOf(before)) trackTutorialStep('step_viewed', step);
  });
}
