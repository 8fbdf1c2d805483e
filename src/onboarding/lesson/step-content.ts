/*
 * Picks the step that the lesson explains and builds the content of its card. The recorded step is
 * first checked against the nodes and the assistant's state, which may lead back to an earlier
 * step. The function registered for the resulting step then gets the situation, the actions and a
 * callback that completes it. Nothing is stored here, so the card follows from the arguments
 * alone.
 */
import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import { QUICKSTART_TUTORIAL, type TutorialStepId } from '../quickstart.ts';
import { addImageNode, describeImage, generateImage, openConnector } from './image-steps.ts';
import type { LessonActions, LessonStep, Situation, TutorialStepContent } from './lesson-step.ts';
import { addMorlyPrompt, openMorly, watchMorly } from './morly-steps.ts';
import { openApiProviders, reviewModels } from './provider-steps.ts';
import { connectVideoNode, describeVideo, generateVideo, reviewInputs } from './video-steps.ts';

/** The functions that write the content of each step's card. */
const CONTENTS: Record<TutorialStepId, (step: LessonStep) => TutorialStepContent> = {
  image_node_created: addImageNode,
  image_prompt_filled: describeImage,
  image_result_applied: generateImage,
  video_connector_opened: openConnector,
  video_node_connected: connectVideoNode,
  video_inputs_reviewed: reviewInputs,
  video_prompt_filled: describeVideo,
  video_result_applied: generateVideo,
  api_providers_opened: openApiProviders,
  model_configuration_reviewed: reviewModels,
  morly_opened: openMorly,
  morly_prompt_added: addMorlyPrompt,
  morly_nodes_created_and_connected: watchMorly,
};

/** The content of a step's card, depending on what the person sees now. */
export function getTutorialStepContent(
  step: TutorialStepId,
  now: Situation,
  isReviewed: boolean,
  actions: LessonActions,
): TutorialStepContent {
  const shown = findStepToTake(step, now);
  // When an earlier step is shown in place of the recorded one, its button must not complete the
  // recorded step, so this does nothing then.
  const complete = () => {
    if (shown === step) actions.completeStep(step);
  };
  return CONTENTS[shown]({ now, actions, isReviewed, complete });
}

const order = QUICKSTART_TUTORIAL.steps.map(({ id }) => id);
/**
 * Both ends are included. The ranges follow the order of the tutorial's own list, so moving a step
 * there also changes which checks apply to it.
 */
const stepsBetween = (first: TutorialStepId, last: TutorialStepId) =>
  order.slice(order.indexOf(first), order.indexOf(last) + 1);

const STEPS_WITH_IMAGE = stepsBetween('image_prompt_filled', 'video_node_connected');
const STEPS_WITH_VIDEO = stepsBetween('video_inputs_reviewed', 'video_result_applied');

/**
 * The step to explain. If the person has deleted something that an earlier step made, that step comes
 * again.
 */
function findStepToTake(step: TutorialStepId, now: Situation): TutorialStepId {
  const { image, video } = now;
  const isAboutVideo = STEPS_WITH_VIDEO.includes(step);
  if (isAboutVideo || STEPS_WITH_IMAGE.includes(step)) {
    if (!image) return 'image_node_created';
    // The prompt step comes before there is a picture, so it is exempt. In a later step, an image
    // with no result and a blank prompt leads back to the prompt step, and one with a prompt to
    // the generating step. A node at work doesn't count as lacking a prompt.
    const isPictureDue = step !== 'image_prompt_filled' && !image.resultUrl;
    const hasNoPrompt = !image.prompt.trim() && !isNodeAtWork(image);
    if (isPictureDue) return hasNoPrompt ? 'image_prompt_filled' : 'image_result_applied';
    if (isAboutVideo && !video) return 'video_node_connected';
  }
  // The last step has something to watch only while the assistant runs, a turn is unsent or a
  // draft has text. Otherwise the prompt has to be added again.
  const isMorlyAsked = now.isMorlyBuilding || now.isAgreementAwaited || now.hasDraftForMorly;
  return step === 'morly_nodes_created_and_connected' && !isMorlyAsked
    ? 'morly_prompt_added'
    : step;
}
