/*
 * Builds the app's tutorial guide from the canvas, the project, local storage and a few callbacks,
 * and gives components hooks to read its state. Progress goes to the account's backend through
 * sendProgress, while trackTutorialStep reports to analytics on its own path. The guide receives
 * that function as track, and it is exported so that the lesson's components can report with it
 * too.
 */
import { useStore } from 'zustand';
import { Failure } from '../../shared/failure.ts';
import { report } from '../analytics/report.ts';
import { canvas, useCanvas } from '../document/store.ts';
import { authBackendClient, getSignInIdToken } from '../session/index.ts';
import { showAlert } from '../ui/alerts.tsx';
import { project } from '../workflow/index.ts';
import type {
  TutorialEvent,
  TutorialPlace,
  TutorialStoreState,
} from './progress/tutorial-store.ts';
import { QUICKSTART_TUTORIAL } from './quickstart.ts';
import { createTutorialGuide } from './tutorial.ts';

const { id: tutorialId, version, steps } = QUICKSTART_TUTORIAL;

/** The tutorial of the signed-in account. */
export const tutorial = createTutorialGuide({
  canvas,
  project,
  storage: localStorage,
  // Without an id token this throws before anything is sent. An empty stepId is left out of the
  // request altogether.
  async sendProgress({ id: mutationId, action, stepId }) {
    const idToken = await getSignInIdToken();
    if (!idToken) throw new Failure('Sign in to save onboarding progress');
    const progress = { tutorialId, version, action, mutationId, ...(stepId && { stepId }) };
    return authBackendClient.recordOnboardingProgress(idToken, progress);
  },
  track: trackTutorialStep,
  tell: showAlert,
});

export const useTutorial = <Selected>(select: (state: TutorialStoreState) => Selected) =>
  useStore(tutorial.store, select);

/** Whether the open canvas is the one for the lesson. */
export function useIsPracticing() {
  const workflowId = useCanvas((state) => state.workflowId);
  // The first check keeps two undefined ids from counting as a match.
  return useTutorial(({ practiceId }) => practiceId !== undefined && practiceId === workflowId);
}

const PLACES: Partial<Record<TutorialPlace | '', string>> = {
  welcome: 'Welcome',
  blank_canvas: 'Blank canvas',
};

export function trackTutorialStep(action: TutorialEvent, place: TutorialPlace | '') {
  // A place that is no step gives index -1 and so no step: 'blank_canvas' is then reported with a
  // title but without a step_index. Real steps count from 1, which leaves 0 for 'welcome'.
  const index = steps.findIndex(({ id }) => id === place);
  const step = steps[index];
  const properties = {
    tutorial: tutorialId,
    version,
    action,
    step: place,
    step_title: step?.title ?? PLACES[place] ?? '',
    ...(step && { step_index: index + 1, required: step.required }),
    ...(place === 'welcome' && { step_index: 0 }),
  };
  report((analytics) => analytics.trackOnboarding(properties, { surface: 'desktop' }));
}
