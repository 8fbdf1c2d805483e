/*
 * Chooses which card of the tutorial is shown: the welcome, a current or reviewed step, the
 * completion, or none. The choice is made from the stores at each render, and the cards' buttons
 * act on the tutorial guide, whose new state leads to the next card. Step takes its texts and
 * buttons from getTutorialStepContent and adds what all steps share: progress, errors, going back
 * and leaving.
 */
import { useEffect } from 'react';
import { closeMenu } from '../../canvas/activity/menu-store.ts';
import { useNodes } from '../../document/store.ts';
import { closeApiProviders } from '../../providers/open-api-providers.ts';
import { useSettingsTab } from '../../screens/settings/open-state.ts';
import { project } from '../../workflow/index.ts';
import { closeNodeLibrary } from '../../workspace/node-library/open-state.ts';
import { TutorialCoachmark } from '../coachmark/TutorialCoachmark.tsx';
import { trackTutorialStep, tutorial, useIsPracticing, useTutorial } from '../index.ts';
import { useIsWelcomeDue } from '../offers/newcomer.ts';
import { QUICKSTART_TUTORIAL, type TutorialStepId } from '../quickstart.ts';
import { lessonActions } from './lesson-actions.ts';
import { getTutorialStepContent } from './step-content.ts';
import { useSituation } from './use-situation.ts';

const { steps } = QUICKSTART_TUTORIAL;
/**
 * Gives -1 for null and for an id that isn't in the list.
 */
const indexOf = (id: TutorialStepId | null) => steps.findIndex((step) => step.id === id);

/** The card for the current step of the tutorial. */
export function TutorialCoach() {
  const isElsewhere = useSettingsTab(({ tab }) => tab !== undefined);
  const isWelcomeDue = useIsWelcomeDue();
  // Reported here and not in the card, which appears again each time the settings close.
  useEffect(() => {
    if (isWelcomeDue) trackTutorialStep('step_viewed', 'welcome');
  }, [isWelcomeDue]);
  const isPracticing = useIsPracticing();
  const { status, currentStepId } = useTutorial(({ record }) => record.state);
  const reviewed = useTutorial(({ reviewedStepId }) => reviewedStepId);
  // The returns come after the last hook, because React needs the same hooks in each render. Their
  // order matters too: open settings hide every card, and the welcome comes before the practice
  // check because it needs no practice canvas.
  if (isElsewhere) return null;
  if (isWelcomeDue) return <Welcome />;
  if (!isPracticing) return null;
  if (status === 'completed' && !reviewed) return <Completion />;
  // A reviewed step wins over the current one, even after completion. With no review, a status
  // other than 'in_progress' gives null and no card.
  const shown = reviewed ?? (status === 'in_progress' ? currentStepId : null);
  return shown && <Step id={shown} isReviewed={reviewed !== undefined} />;
}

function Welcome() {
  const error = useTutorial((life) => life.error);
  const dismiss = () => tutorial.dismissWelcome();
  // Whoever begins without the lesson shouldn't work in a darkened window.
  const hasBegun = useNodes((nodes) => nodes.length > 0);
  // The effect also runs after the first render, so a canvas that already holds nodes dismisses
  // the welcome straight away.
  useEffect(() => {
    if (!hasBegun) return;
    trackTutorialStep('dropped_off', 'welcome');
    tutorial.dismissWelcome();
  }, [hasBegun]);
  return (
    <TutorialCoachmark
      open
      title="Make your first AI shot in five minutes"
      body="A practice canvas leads you from an idea to a moving picture, one step at a time. At the end a starter pack of camera moves is yours."
      helperText={error}
      progressLabel="Welcome to Morlavex"
      showStepStatus={false}
      primaryLabel="Start"
      onPrimary={() => tutorial.startTutorial()}
      backLabel="Skip forever"
      showBackIcon={false}
      onBack={() => {
        // Skipping records a 'skip' action with the tutorial, whereas closing the card only
        // reports and dismisses it.
        const at = new Date().toISOString();
        tutorial.applyTutorialAction({ type: 'skip', at }, { action: 'skipped' });
        trackTutorialStep('skipped', 'welcome');
        dismiss();
      }}
      exitAriaLabel="Close"
      onExit={() => {
        trackTutorialStep('dropped_off', 'welcome');
        dismiss();
      }}
    />
  );
}

function Step({ id, isReviewed }: { id: TutorialStepId; isReviewed: boolean }) {
  const state = useTutorial(({ record }) => record.state);
  const error = useTutorial((life) => life.error);
  const situation = useSituation();
  const content = getTutorialStepContent(id, situation, isReviewed, lessonActions);
  const index = indexOf(id);
  // At the first step this reads steps[-1], which is undefined, and the card then gets no onBack.
  const before = steps[index - 1];
  const next = steps[index + 1];
  /** After looking back, goes forward step by step to the current one. */
  const goOn = () => {
    // The index of the step in progress, or one past the end when all are done. With step index 2
    // in progress, going on from index 1 asks 2 < 2, so the review ends and the step appears as
    // the current one. From index 0 it asks 1 < 2 and reviews index 1.
    const now = state.status === 'completed' ? steps.length : indexOf(state.currentStepId);
    tutorial.reviewStep(next && index + 1 < now ? next.id : undefined);
  };
  // The order of the props counts. The review buttons come after the content and replace its own,
  // so that a repeated step can't run its action again, and a store error takes the place of the
  // content's helper text. An unknown id has index -1, which the label shows as step 1.
  return (
    <TutorialCoachmark
      open
      {...content}
      helperText={error ?? content.helperText}
      {...(isReviewed && {
        primaryLabel: 'Next',
        primaryDisabled: false,
        onPrimary: goOn,
        secondaryLabel: undefined,
        onSecondary: undefined,
      })}
      progressLabel={`Step ${Math.max(index + 1, 1)} of ${steps.length}`}
      stepCompleted={state.completedStepIds.includes(id)}
      onBack={before && (() => tutorial.reviewStep(before.id))}
      onExit={() => {
        // Reports the step in progress, even when an earlier one is being reviewed.
        trackTutorialStep('dropped_off', state.currentStepId ?? '');
        closeWhatIsOpen();
        tutorial.exitTutorial();
      }}
    />
  );
}

/** Closes everything that was opened for the lesson, before the person's own canvas is shown. */
function closeWhatIsOpen() {
  closeMenu();
  closeNodeLibrary();
  closeApiProviders();
  // The list from querySelectorAll is static, so hiding a menu doesn't make the loop miss the next
  // one.
  for (const menu of document.querySelectorAll<HTMLElement>('[popover="auto"]:popover-open')) {
    menu.hidePopover();
  }
}

/**
 * There is no exit button: both buttons release the practice canvas. Back reviews the last step,
 * which hides this card until the review ends.
 */
const Completion = () => (
  <TutorialCoachmark
    open
    title="Congrats, you're an AI creator now."
    body="Your reward is the Cinematic Motion Starter Pack: three camera moves, ready to use among your Blueprints."
    progressLabel="Quickstart complete"
    showStepStatus={false}
    showExit={false}
    primaryLabel="New Project"
    onPrimary={() => {
      tutorial.releasePracticeCanvas();
      project.startNew();
    }}
    secondaryLabel="Continue"
    onSecondary={tutorial.releasePracticeCanvas}
    onBack={() => tutorial.reviewStep(steps.at(-1)?.id)}
  />
);
