/*
 * Builds the cards for adding API keys and for reviewing models. Both steps have two stages: while
 * API Providers is closed, the card leads there and has no button to go on, and once it is open,
 * the card explains it and offers Next.
 */
import {
  byTestId,
  type LessonStep,
  nextButton,
  type Situation,
  type TutorialStepContent,
} from './lesson-step.ts';

/**
 * Points to the entry in the settings menu if that is open, otherwise to the button for the
 * settings.
 */
const wayToApiProviders = ({ isSettingsMenuOpen }: Situation) => ({
  targetSelector: byTestId(isSettingsMenuOpen ? 'topbar-settings-api' : 'topbar-settings'),
});

export function openApiProviders(step: LessonStep): TutorialStepContent {
  const { isApiProvidersOpen, isSettingsMenuOpen } = step.now;
  if (isApiProvidersOpen) {
    // Next only completes this step and leaves API Providers open, unlike Next in reviewModels.
    return {
      title: 'Add your API keys',
      body: 'Paste a key of any provider in the list and validate it. Keys stay on this device.',
      helperText: 'Signing in with an xAI account opens its models as well.',
      targetSelector: byTestId('api-provider-connections'),
      ...nextButton(step),
    };
  }
  return {
    ...wayToApiProviders(step.now),
    title: isSettingsMenuOpen ? 'Open API Providers' : 'Connect your own keys',
    body: isSettingsMenuOpen
      ? "Choose API Providers to add keys of your own. You don't have to."
      : 'Open Settings, then API Providers. Keys of your own are added there.',
  };
}

export function reviewModels({ now, actions, complete }: LessonStep): TutorialStepContent {
  if (now.isApiProvidersOpen) {
    return {
      title: 'Model Configuration',
      body: "Here are the models of each connected provider. Turn off those you don't need.",
      helperText: "Removed models don't show up in Morlavex Canvas and Morly agent.",
      targetSelector: byTestId('api-provider-models'),
      primaryLabel: 'Next',
      // Written out instead of using nextButton, because API Providers has to close as well, after
      // the step is completed.
      onPrimary() {
        complete();
        actions.closeApiProviders();
      },
    };
  }
  return {
    ...wayToApiProviders(now),
    title: now.isSettingsMenuOpen ? 'Open API Providers' : 'Review your models',
    body: 'Open API Providers to see which models appear on the canvas.',
  };
}
