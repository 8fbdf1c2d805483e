import { useShallow } from 'zustand/react/shallow';
import { isReferenceNodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { parentsOf } from '../../document/inputs/connections.ts';
import { getConnectedTexts } from '../../document/inputs/prompt.ts';
import { getVideoSetup, picturesInOrder } from '../../document/inputs/video-setup.ts';
import { indexNodes, type NodeIndex } from '../../document/node-index.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { useScene } from '../../document/store.ts';
import type { MentionCandidate } from './mentions.ts';

const useParents = (
  id: string,
  pick: (node: WorkflowNode, all: ReturnType<typeof indexNodes>) => WorkflowNode[],
) =>
  useScene(
    useShallow(({ nodes }) => {
      const index = indexNodes(nodes);
      const node = index.get(id);
      return node ? pick(node, index) : [];
    }),
  );

/**
 * The pictures connected to a node, as its prompt can name them. Models get the pictures in this order
 * and without titles, so the prompt refers to them by number.
 */
export const useConnectedPictures = (id: string): MentionCandidate[] =>
  useParents(id, connectedPicturesOf).map((parent, index) => ({
    id: parent.id,
    name: parent.title || parent.type,
    category: 'Connected',
    url: shownPicture(parent)?.url,
    words: `image ${index + 1}`,
  }));

/** An image node can also use a clip: its last frame. */
const connectedPicturesOf = (node: WorkflowNode, index: NodeIndex) => {
  if (node.type !== 'Video') return getConnectedInputs(node, index).map(({ source }) => source);
  const pictures = picturesInOrder(node, getVideoSetup(node, index));
  return pictures.flatMap(({ sourceId = '' }) => index.get(sourceId) ?? []);
};

/**
 * The styles, characters and other references connected to the node. Their whole description is sent.
 */
export const useConnectedReferences = (id: string) => useParents(id, connectedReferenceNodes);

export const connectedReferenceNodes = (node: WorkflowNode, index: NodeIndex) =>
  parentsOf(node, index).filter(({ type }) => isReferenceNodeType(type));

/** The texts connected to the node, which are sent before its own prompt. */
export const useConnectedTexts = (id: string) => useParents(id, getConnectedTexts);
