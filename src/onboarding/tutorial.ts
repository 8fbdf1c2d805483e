/*
 * Joins one store, the lesson's progress and the practice canvas into a single guide. The progress
 * is made first, because the practice canvas is given it together with the store. Steps and news
 * of the account go on to the progress, while a reviewed step and a closed welcome are set here.
 */
import { createPracticeCanvas, type PracticeDependencies } from './practice-canvas.ts';
import { createLessonProgress, type ProgressDependencies } from './progress/lesson-progress.ts';
import type { TutorialRecord } from './progress/tutorial-record.ts';
import { createTutorialStore, WELCOME_DISMISSED } from './progress/tutorial-store.ts';
import type { TutorialStepId } from './quickstart.ts';

export type TutorialGuide = ReturnType<typeof createTutorialGuide>;

/** Guides an account through the tutorial, on a practice canvas without the person's own work. */
export function createTutorialGuide(dependencies: ProgressDependencies & PracticeDependencies) {
  const store = createTutorialStore();
  const progress = createLessonProgress(store, dependencies);

  return {
    store,
    ...createPracticeCanvas(store, progress, dependencies),
    follow: progress.follow,
    applyTutorialAction: progress.apply,
    completeTutorialStep: progress.completeStep,
    finishMorlyLater: progress.finishMorlyLater,

    // A key that is left out keeps its value in the record, while one given as undefined
    // overwrites it.
    noteNodes: (nodes: Pick<TutorialRecord, 'tutorialImageNodeId' | 'tutorialVideoNodeId'>) =>
      progress.changeRecord((record) => ({ ...record, ...nodes })),

    reviewStep: (reviewedStepId: TutorialStepId | undefined) => store.setState({ reviewedStepId }),

    dismissWelcome() {
      store.setState({ isWelcomeDismissed: true });
      dependencies.storage.setItem(WELCOME_DISMISSED, 'true');
    },
  };
}
