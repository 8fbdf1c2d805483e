import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import type { TutorialStepId } from '../quickstart.ts';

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
  cancelledNodeIds: readonly string[];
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

/** The step that a card explains, with everything that its content depends on. */
export interface LessonStep {
  now: Situation;
  actions: LessonActions;
  /** Whether the person is looking at a completed step again. */
  isReviewed: boolean;
  /** Completes the current step, unless the card repeats an earlier one. */
  complete(): void;
}

export const byTestId = (testId: string) => `[data-testid="${testId}"]`;

export const nextButton = ({ complete }: LessonStep) => ({
  primaryLabel: 'Next',
  onPrimary: complete,
});
