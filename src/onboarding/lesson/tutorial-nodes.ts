import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { TutorialRecord } from '../progress/tutorial-record.ts';

const ORBIT_SHOT = 'Orbit shot';

/** The picture and the clip that the lesson is about. Who deletes one of them goes on with another. */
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
  /** What the assistant makes in the last lesson; the latest one, if it took several. */
  const orbit = nodes.findLast(
    (node) => isClipOfIt(node) && node.title === ORBIT_SHOT && node.id !== video?.id,
  );
  return { image, video, orbit };
}
