/*
 * Builds the cards of the optional lesson with the assistant: opening it, adding the prompt, then
 * sending it and watching the work. The situation decides which card and which target a step has,
 * and several targets switch to the button that opens the chat while it is closed. Each card
 * includes laterButton, so the lesson can be put off at any point.
 */
import { TUTORIAL_EXAMPLE_PROMPTS } from '../quickstart.ts';
import { byTestId, type LessonStep, type TutorialStepContent } from './lesson-step.ts';

const laterButton = ({ actions }: LessonStep) => ({
  secondaryLabel: 'Later',
  onSecondary: actions.finishMorlyLater,
});

export function openMorly(step: LessonStep): TutorialStepContent {
  const { managedModels, isChatOpen } = step.now;
  // Both 'coming' and 'away' lead to the waiting card below, but its Retry button is disabled for
  // 'coming' and so works only for 'away'.
  if (managedModels === 'ready') {
    return {
      title: 'Try Morly Agent',
      body: 'Ask Morly to build a second connected shot for you.',
      helperText: 'You can skip and try out later if needed.',
      targetSelector: byTestId(isChatOpen ? 'new-agent-panel' : 'ask-morly-button'),
      ...laterButton(step),
    };
  }
  return {
    title: 'Getting Morly ready…',
    body: 'Everything else is done. Try again now, or take this optional lesson later.',
    primaryLabel: 'Retry',
    primaryDisabled: managedModels === 'coming',
    onPrimary: step.actions.retryManagedModels,
    ...laterButton(step),
  };
}

export const addMorlyPrompt = (step: LessonStep): TutorialStepContent => ({
  title: 'Add the Morly prompt',
  body: 'Take the prepared instruction. You can look it over and change it before it is sent.',
  targetSelector: byTestId(step.now.isChatOpen ? 'new-agent-prompt-input' : 'ask-morly-button'),
  primaryLabel: 'Add Example Prompt',
  // The draft is filled before the step completes, and the prompt isn't sent yet.
  onPrimary() {
    step.actions.draftForMorly(TUTORIAL_EXAMPLE_PROMPTS.morly);
    step.complete();
  },
  ...laterButton(step),
});

export function watchMorly(step: LessonStep): TutorialStepContent {
  const { isAgreementAwaited, isChatOpen, isMorlyBuilding } = step.now;
  // Checked before the building state, so the question is shown if both are true. It needs the
  // open chat, because its target is inside the panel.
  if (isAgreementAwaited && isChatOpen) {
    return {
      title: 'One question first',
      body: 'Morly asks once what it may do with your data. Agree, and the prompt is sent.',
      targetSelector: byTestId('new-agent-panel'),
      besideSelector: byTestId('new-agent-agree'),
      ...laterButton(step),
    };
  }
  if (isMorlyBuilding) {
    return {
      title: 'Morly is building the shot',
      body: 'Keep Morlavex open while Morly creates the Orbit shot and connects it.',
      targetSelector: byTestId('new-agent-panel'),
      ...laterButton(step),
    };
  }
  // Also reached when an agreement is awaited with the chat closed and nothing being built. The
  // target is then the button that opens the chat.
  return {
    title: 'Send the prompt',
    body: 'Send the prepared prompt. Morly then makes a new Video node and connects it to the Image.',
    targetSelector: byTestId(isChatOpen ? 'new-agent-send-button' : 'ask-morly-button'),
    besideSelector: byTestId('new-agent-prompt-input'),
    ...laterButton(step),
  };
}
