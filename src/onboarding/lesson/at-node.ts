import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { byTestId, type LessonStep } from './lesson-step.ts';

/**
 * Finds an element of a node. Some elements carry the node's id themselves, others are inside its frame.
 */
export const partOf = (node: WorkflowNode | undefined, testId: string) =>
  node && `[data-node-id="${CSS.escape(node.id)}"] ${byTestId(testId)}`;

/**
 * The card's target at a node. Its panel and connectors are only visible while the node is selected.
 */
export const atNode = (
  { now }: LessonStep,
  node: WorkflowNode | undefined,
  testId: string,
  body: string,
) =>
  now.selectedNodeId === node?.id
    ? { targetSelector: partOf(node, testId), body }
    : {
        targetSelector: partOf(node, 'canvas-node-card'),
        body: `Select the ${node?.type} node first: its settings and connectors appear.`,
      };

const AWAY =
  "Your account can't be reached just now. Wait for it, or press Cancel and go on with a sample.";

/** The card's content before and during a generation, with a way to continue if it fails. */
export function explainGeneration(
  step: LessonStep,
  node: WorkflowNode | undefined,
  texts: { before: string; meanwhile: string },
) {
  const { now, isReviewed } = step;
  const isRunning = !isReviewed && node !== undefined && isNodeAtWork(node);
  return {
    isRunning,
    ...(isRunning
      ? {
          targetSelector: partOf(node, 'canvas-node-card'),
          body: texts.meanwhile,
          ...(now.managedModels === 'away' && { helperText: AWAY }),
        }
      : {
          ...atNode(step, node, 'node-generate-button', texts.before),
          besideSelector: partOf(node, 'node-controls'),
        }),
    ...(node && offerSample(step, node)),
  };
}

/** The button for a sample, once the generation has failed or was cancelled. */
function offerSample({ now, actions }: LessonStep, node: WorkflowNode) {
  const isCancelled = node.status === 'idle' && now.cancelledNodeIds.includes(node.id);
  if (node.status !== 'error' && !isCancelled) return undefined;
  return {
    helperText: `${isCancelled ? '' : "That didn't work. "}Generate again, or go on with a sample.`,
    primaryLabel: 'Use a sample',
    onPrimary: () => actions.useSample(node),
  };
}
