/*
 * Writes the cards for the part of the lesson in which a video is connected, directed and
 * generated. Each function turns the situation of the moment into texts, selectors and buttons,
 * and keeps nothing between calls. Spread parts come after the fixed fields where they may replace
 * them, so the order of the fields matters.
 */
import { TUTORIAL_EXAMPLE_PROMPTS } from '../quickstart.ts';
import { atNode, explainGeneration, partOf } from './at-node.ts';
import { byTestId, type LessonStep, nextButton, type TutorialStepContent } from './lesson-step.ts';

export function connectVideoNode(step: LessonStep): TutorialStepContent {
  // The card points at the menu item while the connector menu is open. If the menu was closed
  // without a choice, it points back at the connector, so the person can open it again.
  const { image, isConnectorMenuOpen } = step.now;
  return {
    title: 'Choose a Video node',
    besideSelector: partOf(image, 'canvas-node-card'),
    ...(isConnectorMenuOpen
      ? {
          body: 'Select Video. The image is connected by itself, and the new node stays selected.',
          targetSelector: byTestId('context-menu-item-video-node'),
        }
      : atNode(
          step,
          image,
          'node-connector-right',
          'Press the connector once more, then select Video.',
        )),
  };
}

export const reviewInputs = (step: LessonStep): TutorialStepContent => ({
  title: 'Check the connected inputs',
  body: 'Connected nodes appear as inputs. Only models that can use them are offered.',
  targetSelector: partOf(step.now.video, 'canvas-node-card'),
  besideSelector: partOf(step.now.image, 'canvas-node-card'),
  ...nextButton(step),
});

export function describeVideo(step: LessonStep): TutorialStepContent {
  const { video } = step.now;
  return {
    title: 'Direct the motion',
    ...atNode(
      step,
      video,
      'node-controls',
      'Look around the inputs, the models that fit them and the settings. To go on, use the example prompt.',
    ),
    primaryLabel: 'Use example prompt',
    // The prompt is written before the step completes, so the next card already finds it on the
    // node.
    onPrimary() {
      if (video) step.actions.writePrompt(video.id, { prompt: TUTORIAL_EXAMPLE_PROMPTS.motion });
      step.complete();
    },
  };
}

export function generateVideo(step: LessonStep): TutorialStepContent {
  // isRunning is taken out because it only steers the choice below and isn't part of a card's
  // content. While the video is being generated, the later spreads replace the helper text and the
  // button, and 'Proceed' replaces the button's usual label. Otherwise false is spread, which adds
  // nothing.
  const { isRunning, ...content } = explainGeneration(step, step.now.video, {
    before:
      'Press Generate on the Video node. It uses Morlavex Omni, which comes with your account.',
    meanwhile: 'The video may take 30-60 seconds to generate.',
  });
  return {
    title: isRunning ? 'Generating the video' : 'Animate the shot',
    ...content,
    ...(isRunning && {
      helperText: 'Meanwhile, proceed to the next or wait.',
      ...nextButton(step),
      primaryLabel: 'Proceed',
    }),
  };
}
