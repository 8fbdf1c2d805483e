/**
 * Holds the catalog of the quickstart tutorial: its steps, reward, sample files and example
 * prompts. The order of the steps is the order in which the reducer demands them, and their ids
 * end up in stored records and in updates to the account service. Renaming or moving a step
 * therefore affects saved progress, not just the display.
 */
const required = true;

/** The steps of the tutorial, in order. */
const steps = [
  { id: 'image_node_created', title: 'Create an Image node', required },
  { id: 'image_prompt_filled', title: 'Add the example image prompt', required },
  { id: 'image_result_applied', title: 'Generate the first frame', required },
  { id: 'video_connector_opened', title: 'Open the Image output connector', required },
  { id: 'video_node_connected', title: 'Select a connected Video node', required },
  { id: 'video_inputs_reviewed', title: 'Review connected Video inputs', required },
  { id: 'video_prompt_filled', title: 'Add the motion prompt', required },
  { id: 'video_result_applied', title: 'Animate the shot', required },
  { id: 'api_providers_opened', title: 'Add your API keys', required },
  { id: 'model_configuration_reviewed', title: 'Model Configuration', required },
  { id: 'morly_opened', title: 'Try Morly Agent', required: false },
  { id: 'morly_prompt_added', title: 'Add the example Morly prompt', required: false },
  {
    id: 'morly_nodes_created_and_connected',
    title: 'Send the prompt to Morly',
    required: false,
  },
] as const;

/**
 * Derived from the list above, so a misspelled step id elsewhere fails to compile.
 */
export type TutorialStepId = (typeof steps)[number]['id'];

interface TutorialStep {
  readonly id: TutorialStepId;
  readonly title: string;
  /** Whether the tutorial needs this step to count as complete. */
  readonly required: boolean;
}

export interface Tutorial {
  readonly id: string;
  /** Has to change with the steps, since stored progress of another version is ignored. */
  readonly version: number;
  readonly title: string;
  readonly description: string;
  /**
   * Compared with the rewards in the account service's answer; without an exact match, the reward
   * counts as not mentioned.
   */
  readonly rewardId: string;
  readonly steps: readonly TutorialStep[];
  /** The paths of the sample files on the server. */
  readonly assets: Readonly<Record<'fixture' | 'image' | 'video' | 'poster' | 'thumbnail', string>>;
}

/**
 * The freeze covers just the outer object. The steps and assets inside are protected by their
 * readonly types alone. The version is part of the storage key, so raising 5 to 6 makes every
 * account start from a fresh local record.
 */
export const QUICKSTART_TUTORIAL: Tutorial = Object.freeze({
  id: 'quickstart-image-to-video',
  version: 5,
  title: 'Quickstart: image-to-video',
  description: 'Make your first AI shot in five minutes.',
  rewardId: 'cinematic-motion-starter-pack',
  steps,
  assets: {
    fixture: '/onboarding/core-v1/fixture.json',
    image: '/onboarding/core-v1/image.webp',
    video: '/onboarding/core-v1/video.mp4',
    poster: '/onboarding/core-v1/poster.webp',
    thumbnail: '/onboarding/core-v1/thumbnail.webp',
  },
});

/**
 * Takes any value, since it also checks ids read from storage. Null is not a step, so callers that
 * allow it have to test for it separately.
 */
export const isTutorialStep = (
  id: unknown,
  tutorial: Tutorial = QUICKSTART_TUTORIAL,
): id is TutorialStepId => tutorial.steps.some((step) => step.id === id);

/** The steps about the assistant, which can be put off. */
export const MORLY_STEPS: readonly (TutorialStepId | null)[] = [
  'morly_opened',
  'morly_prompt_added',
  'morly_nodes_created_and_connected',
];

/**
 * Shared by two prompts below, so that the orbit text and the request to Morly describe the same
 * shot.
 */
const ORBIT = 'A gentle 45° orbit around the hummingbird as its wings catch the light.';

export const TUTORIAL_EXAMPLE_PROMPTS = {
  image:
    'A chrome hummingbird hovering above a red desert flower at blue hour, cinematic macro photography, shallow depth of field, 16:9.',
  motion:
    'Slow push-in as the hummingbird beats its wings and dust motes drift through the blue-hour light; keep the flower sharp.',
  orbit: ORBIT,
  morly: `Create an ‘Orbit shot’ for the hummingbird. ${ORBIT} Use 'Morlavex Omni' model.`,
} as const;
