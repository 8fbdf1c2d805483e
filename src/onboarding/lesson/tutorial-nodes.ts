import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { TutorialRecord } from '../progress/tutorial-record.ts';

const ORBIT_SHOT = 'Orbit shot';

/** The image and the video of the lesson. If one was deleted, another node takes its place. */
export function findTutorialNodes(
  nodes: readonly WorkflowNode[],
  { tutorialImageNodeId, tutorialVideoNodeId }: TutorialRecord,
) {
  const image =
    nodes.find(({ id }) => id === tutorialImageNodeId) ??
    nodes.find(({ type }) => type === 'Image');
  const isClipOfIt = ({ type, parentIds }: WorkflowNode) =>
    type === 'Video' && image !== undefined && parentIds.includes(image.id);
  const video =
    nodes.find(({ id }) => id === tutorialVideoNodeId) ??
    nodes.find((node) => isClipOfIt(node) && node.title !== ORBIT_SHOT);
  /** The node that the assistant makes in the last lesson. After several attempts, the latest one. */
  const orbit = nodes.findLast(
    (node) => isClipOfIt(node) && node.title === ORBIT_SHOT && node.id !== video?.id,
  );
  return { image, video, orbit };
}
