/*
 * Supplies the functions behind the lesson's buttons. Filling in a sample is the one with steps of
 * its own: the file is kept first, then the node is looked up again and patched with the result.
 * putSampleInto reports its own failure in an alert, so useSample can be the function itself, with
 * no wrapper around its promise.
 */
import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { appendToDraft } from '../../assistant/composer/draft.ts';
import { canvas } from '../../document/store.ts';
import { closeApiProviders } from '../../screens/api-providers/open-state.ts';
import { session } from '../../session/index.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { openAssistant } from '../../ui/open-view.ts';
import { tutorial } from '../index.ts';
import { QUICKSTART_TUTORIAL } from '../quickstart.ts';
import { keepSample } from '../samples.ts';
import type { LessonHands } from './step-content.ts';

const { image, video } = QUICKSTART_TUTORIAL.assets;

async function putSampleInto({ id, type, prompt }: WorkflowNode) {
  const { openings } = canvas.getState();
  const isClip = type === 'Video';
  try {
    // The prompt is that of the node passed in, as it was when the button was pressed. The node's
    // present state is read only after the wait.
    const url = await keepSample(isClip ? video : image, isClip ? 'videos' : 'images', prompt);
    const node = canvas.getNode(id);
    // The person tries again after all, or has gone on elsewhere.
    if (openings !== canvas.getState().openings || !node || isNodeAtWork(node)) return;
    // A clip has just resultUrl, while an image also gets a list with that one address and index
    // 0.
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
    // The error ends here: the person sees a general text, and the promise still resolves.
    console.error('Failed to use the sample:', error);
    showAlert('The sample could not be put on the canvas. Try again.');
  }
}

/** What the buttons of the lessons do. */
export const lessonHands: LessonHands = {
  completeStep: tutorial.completeTutorialStep,
  finishMorlyLater: tutorial.finishMorlyLater,
  writePrompt: (id, patch) => canvas.edit({ kind: 'patch', id, patch }),
  useSample: putSampleInto,
  closeApiProviders,
  retryManagedModels: session.actions.retryManagedProvider,
  // Opens the assistant and adds the text to the draft, which the person still has to send.
  draftForMorly(prompt) {
    openAssistant();
    appendToDraft(prompt);
  },
};
