import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import {
  QUICKSTART_TUTORIAL,
  TUTORIAL_EXAMPLE_PROMPTS,
  type TutorialStepId,
} from '../quickstart.ts';

/** The texts and buttons of a step's card. */
export interface TutorialStepContent {
  title: string;
  body: string;
  helperText?: string;
  targetSelector?: string;
  /** Another element that the card must not cover. */
  besideSelector?: string;
  primaryLabel?: string;
  primaryDisabled?: boolean;
  onPrimary?(): void;
  secondaryLabel?: string;
  onSecondary?(): void;
  showExit?: boolean;
}

/** What the person sees at this moment: the nodes of the lesson and the open panels. */
export interface Situation {
  image: WorkflowNode | undefined;
  video: WorkflowNode | undefined;
  /** The nodes whose generation the person has cancelled. */
  givenUpNodeIds: readonly string[];
  /** The selected node, if it is the only one. Only then is its panel open. */
  selectedNodeId: string | undefined;
  isNodeLibraryOpen: boolean;
  isConnectorMenuOpen: boolean;
  isSettingsMenuOpen: boolean;
  isApiProvidersOpen: boolean;
  isChatOpen: boolean;
  /** Whether there is an unsent message for the assistant. */
  hasDraftForMorly: boolean;
  isMorlyBuilding: boolean;
  /** Whether the assistant is asking for the agreement on data. */
  isAgreementAwaited: boolean;
  managedModels: 'ready' | 'coming' | 'away';
}

export interface LessonActions {
  completeStep(id: TutorialStepId): void;
  finishMorlyLater(): void;
  writePrompt(nodeId: string, words: NodePatch): void;
  /** Gives the node a sample result when the service has returned none. */
  useSample(node: WorkflowNode): void;
  closeApiProviders(): void;
  retryManagedModels(): void;
  draftForMorly(prompt: string): void;
}

const byTestId = (testId: string) => `[data-testid="${testId}"]`;

/**
 * Finds an element of a node. Some elements carry the node's id themselves, others are inside its frame.
 */
const partOf = (node: WorkflowNode | undefined, testId: string) =>
  node && `[data-node-id="${CSS.escape(node.id)}"] ${byTestId(testId)}`;

const AWAY =
  'Your account can’t be reached just now. Wait for it, or press Cancel and go on with a sample.';

const hasFailed = (node: WorkflowNode | undefined) => node?.status === 'error';

/** The content of a step's card, depending on what the person sees now. */
export function getTutorialStepContent(
  step: TutorialStepId,
  now: Situation,
  isReviewed: boolean,
  actions: LessonActions,
): TutorialStepContent {
  const { image, video } = now;
  const next = { primaryLabel: 'Next', onPrimary: () => actions.completeStep(step) };
  /** Completes the step, unless it is one that was completed before and is being repeated. */
  const done = () => shown === step && actions.completeStep(step);
  const later = { secondaryLabel: 'Later', onSecondary: actions.finishMorlyLater };
  const isAboutImage = STEPS_WITH_IMAGE.includes(step);
  const isAboutVideo = STEPS_WITH_VIDEO.includes(step);
  const shown = findStepToTake();

  /**
   * The step to explain. If the person has deleted something that an earlier step made, that step comes
   * again.
   */
  function findStepToTake(): TutorialStepId {
    if (isAboutImage || isAboutVideo) {
      if (!image) return 'image_node_created';
      const isPictureDue = step !== 'image_prompt_filled' && !image.resultUrl;
      const isWordless = !image.prompt.trim() && !isNodeAtWork(image);
      if (isPictureDue) return isWordless ? 'image_prompt_filled' : 'image_result_applied';
      if (isAboutVideo && !video) return 'video_node_connected';
    }
    const isMorlyAsked = now.isMorlyBuilding || now.isAgreementAwaited || now.hasDraftForMorly;
    return step === 'morly_nodes_created_and_connected' && !isMorlyAsked
      ? 'morly_prompt_added'
      : step;
  }

  /**
   * The card's target at a node. Its panel and connectors are only visible while the node is selected.
   */
  const atNode = (node: WorkflowNode | undefined, testId: string, body: string) =>
    now.selectedNodeId === node?.id
      ? { targetSelector: partOf(node, testId), body }
      : {
          targetSelector: partOf(node, 'canvas-node-card'),
          body: `Select the ${node?.type} node first: its settings and connectors appear.`,
        };

  /** The card's content while the person waits for a generation, with a way to continue without it. */
  const generating = (node: WorkflowNode | undefined, meanwhile: string, before: string) => {
    const isUnderWay = !isReviewed && node !== undefined && isNodeAtWork(node);
    const isGivenUp = node?.status === 'idle' && now.givenUpNodeIds.includes(node.id);
    return {
      isUnderWay,
      ...(isUnderWay
        ? {
            targetSelector: partOf(node, 'canvas-node-card'),
            body: meanwhile,
            ...(now.managedModels === 'away' && { helperText: AWAY }),
          }
        : {
            ...atNode(node, 'node-generate-button', before),
            besideSelector: partOf(node, 'node-controls'),
          }),
      ...(node &&
        (hasFailed(node) || isGivenUp) && {
          helperText: `${isGivenUp ? '' : 'That didn’t work. '}Generate again, or go on with a sample.`,
          primaryLabel: 'Use a sample',
          onPrimary: () => actions.useSample(node),
        }),
    };
  };

  switch (shown) {
    case 'image_node_created':
      return {
        title: 'Add an Image node',
        body: now.isNodeLibraryOpen
          ? 'Choose Image. The node lands in the middle of the canvas.'
          : 'Everything starts with a node. Open Add in the toolbar, then choose Image.',
        targetSelector: byTestId(
          now.isNodeLibraryOpen ? 'node-library-item-image-node' : 'toolbar-add',
        ),
      };

    case 'image_prompt_filled':
      return {
        title: 'Describe the first frame',
        ...atNode(
          image,
          'node-controls',
          'Look around the settings and type whatever you like. To go on, use the example prompt.',
        ),
        primaryLabel: 'Use example prompt',
        onPrimary() {
          if (image)
            actions.writePrompt(image.id, {
              prompt: TUTORIAL_EXAMPLE_PROMPTS.image,
              aspectRatio: '16:9',
            });
          done();
        },
      };

    case 'image_result_applied': {
      const { isUnderWay, ...rest } = generating(
        image,
        'Your first frame is being made. That usually takes a few seconds.',
        'Press Generate on the Image node. It uses Morlavex Image Lite, which comes with your account.',
      );
      return {
        title: isUnderWay ? 'Generating the first frame' : 'Generate the first frame',
        ...rest,
      };
    }

    case 'video_connector_opened':
      return {
        title: 'Connect the image to another node',
        besideSelector: partOf(image, 'canvas-node-card'),
        ...atNode(
          image,
          'node-connector-right',
          'Select the connector on the right side of the Image node to choose what comes next.',
        ),
      };

    case 'video_node_connected':
      return {
        title: 'Choose a Video node',
        besideSelector: partOf(image, 'canvas-node-card'),
        ...(now.isConnectorMenuOpen
          ? {
              body: 'Select Video. The image is connected by itself, and the new node stays selected.',
              targetSelector: byTestId('context-menu-item-video-node'),
            }
          : atNode(
              image,
              'node-connector-right',
              'Press the connector once more, then select Video.',
            )),
      };

    case 'video_inputs_reviewed':
      return {
        title: 'Check the connected inputs',
        body: 'Connected nodes appear as inputs. Only models that can use them are offered.',
        targetSelector: partOf(video, 'canvas-node-card'),
        besideSelector: partOf(image, 'canvas-node-card'),
        ...next,
      };

    case 'video_prompt_filled':
      return {
        title: 'Direct the motion',
        ...atNode(
          video,
          'node-controls',
          'Look around the inputs, the models that fit them and the settings. To go on, use the example prompt.',
        ),
        primaryLabel: 'Use example prompt',
        onPrimary() {
          if (video) actions.writePrompt(video.id, { prompt: TUTORIAL_EXAMPLE_PROMPTS.motion });
          actions.completeStep(step);
        },
      };

    case 'video_result_applied': {
      const { isUnderWay, ...rest } = generating(
        video,
        'The video may take 30-60 seconds to generate.',
        'Press Generate on the Video node. It uses Morlavex Omni, which comes with your account.',
      );
      return {
        title: isUnderWay ? 'Generating the video' : 'Animate the shot',
        ...rest,
        ...(isUnderWay && {
          helperText: 'Meanwhile, proceed to the next or wait.',
          ...next,
          primaryLabel: 'Proceed',
        }),
      };
    }

    case 'api_providers_opened':
      return now.isApiProvidersOpen
        ? {
            title: 'Add your API keys',
            body: 'Paste a key of any provider in the list and validate it. Keys stay on this device.',
            helperText: 'Signing in with an xAI account opens its models as well.',
            targetSelector: byTestId('api-provider-connections'),
            ...next,
          }
        : {
            ...wayToApiProviders(now),
            title: now.isSettingsMenuOpen ? 'Open API Providers' : 'Connect your own keys',
            body: now.isSettingsMenuOpen
              ? 'Choose API Providers to add keys of your own. You don’t have to.'
              : 'Open Settings, then API Providers. Keys of your own are added there.',
          };

    case 'model_configuration_reviewed':
      return now.isApiProvidersOpen
        ? {
            title: 'Model Configuration',
            body: 'Here are the models of each connected provider. Turn off those you don’t need.',
            helperText: "Removed models don't show up in Morlavex Canvas and Morly agent.",
            targetSelector: byTestId('api-provider-models'),
            primaryLabel: 'Next',
            onPrimary() {
              actions.completeStep(step);
              actions.closeApiProviders();
            },
          }
        : {
            ...wayToApiProviders(now),
            title: now.isSettingsMenuOpen ? 'Open API Providers' : 'Review your models',
            body: 'Open API Providers to see which models appear on the canvas.',
          };

    case 'morly_opened':
      return now.managedModels === 'ready'
        ? {
            title: 'Try Morly Agent',
            body: 'Ask Morly to build a second connected shot for you.',
            helperText: 'You can skip and try out later if needed.',
            targetSelector: byTestId(now.isChatOpen ? 'new-agent-panel' : 'ask-morly-button'),
            ...later,
          }
        : {
            title: 'Getting Morly ready…',
            body: 'Everything else is done. Try again now, or take this optional lesson later.',
            primaryLabel: 'Retry',
            primaryDisabled: now.managedModels === 'coming',
            onPrimary: actions.retryManagedModels,
            ...later,
          };

    case 'morly_prompt_added':
      return {
        title: 'Add the Morly prompt',
        body: 'Take the prepared instruction. You can look it over and change it before it is sent.',
        targetSelector: byTestId(now.isChatOpen ? 'new-agent-prompt-input' : 'ask-morly-button'),
        primaryLabel: 'Add Example Prompt',
        onPrimary() {
          actions.draftForMorly(TUTORIAL_EXAMPLE_PROMPTS.morly);
          done();
        },
        ...later,
      };

    case 'morly_nodes_created_and_connected':
      if (now.isAgreementAwaited && now.isChatOpen) {
        return {
          title: 'One question first',
          body: 'Morly asks once what it may do with your data. Agree, and the prompt is sent.',
          targetSelector: byTestId('new-agent-panel'),
          ...later,
        };
      }
      return now.isMorlyBuilding
        ? {
            title: 'Morly is building the shot',
            body: 'Keep Morlavex open while Morly creates the Orbit shot and connects it.',
            targetSelector: byTestId('new-agent-panel'),
            ...later,
          }
        : {
            title: 'Send the prompt',
            body: 'Send the prepared prompt. Morly then makes a new Video node and connects it to the Image.',
            targetSelector: byTestId(now.isChatOpen ? 'new-agent-send-button' : 'ask-morly-button'),
            besideSelector: byTestId('new-agent-prompt-input'),
            ...later,
          };
  }
}

const wayToApiProviders = ({ isSettingsMenuOpen }: Situation) => ({
  targetSelector: byTestId(isSettingsMenuOpen ? 'topbar-settings-api' : 'topbar-settings'),
});

const order = QUICKSTART_TUTORIAL.steps.map(({ id }) => id);
const stepsBetween = (first: TutorialStepId, last: TutorialStepId) =>
  order.slice(order.indexOf(first), order.indexOf(last) + 1);

const STEPS_WITH_IMAGE = stepsBetween('image_prompt_filled', 'video_node_connected');
const STEPS_WITH_VIDEO = stepsBetween('video_inputs_reviewed', 'video_result_applied');
