/*
 * Connects the buttons of the lesson cards to the canvas, the assistant, the session and the
 * tutorial guide. Most entries pass the call straight on. For a sample, putSampleInto copies the
 * file to the library and patches the node as if its generation had succeeded, and showOutcome
 * receives the promise.
 */
import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { appendToDraft } from '../../assistant/run/draft.ts';
import { canvas } from '../../document/store.ts';
import { closeApiProviders } from '../../providers/open-api-providers.ts';
import { session } from '../../session/index.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { openChat } from '../../ui/open-view.ts';
import { tutorial } from '../index.ts';
import { QUICKSTART_TUTORIAL } from '../quickstart.ts';
import { copySampleToLibrary } from '../samples.ts';
import type { LessonActions } from './lesson-step.ts';

const { image, video } = QUICKSTART_TUTORIAL.assets;

async function putSampleInto({ id, type, prompt }: WorkflowNode) {
  // Remembered before the copy is awaited, to be compared with the value afterwards.
  const { openings } = canvas.getState();
  const isClip = type === 'Video';
  try {
    const url = await copySampleToLibrary(
      isClip ? video : image,
      isClip ? 'videos' : 'images',
      prompt,
    );
    const node = canvas.getNode(id);
    // The person has started another generation, or has opened another canvas.
    if (openings !== canvas.getState().openings || !node || isNodeAtWork(node)) return;
    // Only an image gets the list of results, with its single entry selected. Both error fields
    // are named so that an earlier failure doesn't stay beside the result.
    const made: NodePatch = {
      status: 'success',
      resultUrl: url,
      resultAspectRatio: '16/9',
      ...(!isClip && { resultUrls: [url], carouselIndex: 0 }),
      errorMessage: undefined,
      generationErrorDetails: undefined,
    };
    canvas.edit({ kind: 'patch', id, patch: made });
  } catch (error) {
    console.error('Failed to use the sample:', error);
    // Rejects the promise that showOutcome holds, with a text meant for the person. The cause is
    // only in the console.
    throw new Error('The sample could not be put on the canvas. Try again.');
  }
}

/** The functions that the buttons of the lessons call. */
export const lessonActions: LessonActions = {
  completeStep: tutorial.completeTutorialStep,
  finishMorlyLater: tutorial.finishMorlyLater,
  writePrompt: (id, patch) => canvas.edit({ kind: 'patch', id, patch }),
  useSample: (node) => showOutcome(putSampleInto(node)),
  closeApiProviders,
  retryManagedModels: session.actions.retryManagedProvider,
  // Adds to the draft and sends nothing.
  draftForMorly(prompt) {
    openChat();
    appendToDraft(prompt);
  },
};
