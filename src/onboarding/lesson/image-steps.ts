/*
 * Builds the cards for the image part of the lesson, from adding the node to opening its
 * connector. Each function turns the situation in the LessonStep into texts, a target and
 * sometimes a button, so calling it again after a change on the canvas gives the matching card.
 * Where a card explains a part of the node, atNode points to the whole node until it is selected.
 */
import { TUTORIAL_EXAMPLE_PROMPTS } from '../quickstart.ts';
import { atNode, explainGeneration, partOf } from './at-node.ts';
import { byTestId, type LessonStep, type TutorialStepContent } from './lesson-step.ts';

export const addImageNode = ({ now }: LessonStep): TutorialStepContent => ({
  title: 'Add an Image node',
  body: now.isNodeLibraryOpen
    ? 'Choose Image. The node lands in the middle of the canvas.'
    : 'Everything starts with a node. Open Add in the toolbar, then choose Image.',
  targetSelector: byTestId(now.isNodeLibraryOpen ? 'node-library-item-image-node' : 'toolbar-add'),
});

export function describeImage(step: LessonStep): TutorialStepContent {
  const { image } = step.now;
  return {
    title: 'Describe the first frame',
    ...atNode(
      step,
      image,
      'node-controls',
      'Look around the settings and type whatever you like. To go on, use the example prompt.',
    ),
    primaryLabel: 'Use example prompt',
    // The prompt is written before the step is completed. Without an image node nothing is
    // written, but the completion is still requested.
    onPrimary() {
      const words = { prompt: TUTORIAL_EXAMPLE_PROMPTS.image, aspectRatio: '16:9' };
      if (image) step.actions.writePrompt(image.id, words);
      step.complete();
    },
  };
}

export function generateImage(step: LessonStep): TutorialStepContent {
  // isRunning only picks the title, so it is kept out of the card's content.
  const { isRunning, ...content } = explainGeneration(step, step.now.image, {
    before:
      'Press Generate on the Image node. It uses Morlavex Image Lite, which comes with your account.',
    meanwhile: 'Your first frame is being made. That usually takes a few seconds.',
  });
  return {
    title: isRunning ? 'Generating the first frame' : 'Generate the first frame',
    ...content,
  };
}

export function openConnector(step: LessonStep): TutorialStepContent {
  const { image } = step.now;
  // atNode sets no besideSelector, so the one given here stays in both of its cases.
  return {
    title: 'Connect the image to another node',
    besideSelector: partOf(image, 'canvas-node-card'),
    ...atNode(
      step,
      image,
      'node-connector-right',
      'Select the connector on the right side of the Image node to choose what comes next.',
    ),
  };
}
