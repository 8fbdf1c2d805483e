import { useEffect } from 'react';
import { useStore } from 'zustand';
import { session } from '../session/index.ts';
import { trackTutorialStep, tutorial, useTutorial } from './index.ts';
import { watchTutorialSteps } from './lesson/step-watchers.ts';
import { TutorialCoach } from './lesson/TutorialCoach.tsx';
import { BlankCanvasCard } from './offers/BlankCanvasCard.tsx';
import { TutorialsNotice } from './offers/TutorialsNotice.tsx';
import { seedStarterPackBlueprint } from './starter-pack.ts';

/** The tutorial with its offers for new accounts. */
export function Onboarding({ accountId }: { accountId: string | undefined }) {
  const onboarding = useStore(session.store, (state) => state.session?.onboarding);
  // This effect comes first, so that the step at which a lesson continues is also reported.
  useEffect(trackViews, []);
  useEffect(() => watchTutorialSteps(tutorial), []);
  useEffect(() => tutorial.follow(accountId, onboarding), [accountId, onboarding]);
  // After signing out, the next account must not see or change these lessons.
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

/** Reports each step that the person reaches. */
function trackViews() {
  const stepOf = ({ record: { state } }: ReturnType<typeof tutorial.store.getState>) =>
    state.status === 'in_progress' ? state.currentStepId : null;
  return tutorial.store.subscribe((life, before) => {
    const step = stepOf(life);
    if (step && step !== stepOf(before)) trackTutorialStep('step_viewed', step);
  });
}
