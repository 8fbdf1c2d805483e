import { useShallow } from 'zustand/react/shallow';
import { isReferenceNodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { getConnectedInputs, getInputUrl, isImageInput } from '../model/connected-inputs.ts';
import { parentsOf } from '../model/connections.ts';
import { indexNodes, type NodeIndex } from '../model/node-index.ts';
import { useScene } from '../store.ts';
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
 * The pictures that feed a node, as its prompt can name them. A model gets them without their
 * titles, in this order, so it is their number that tells it which one is meant.
 */
export const useConnectedPictures = (id: string): MentionCandidate[] =>
  useParents(id, getConnectedInputs)
    .filter(isImageInput)
    .map((parent, index) => ({
      id: parent.id,
      name: parent.title || parent.type,
      category: 'Connected',
      url: getInputUrl(parent),
      words: `image ${index + 1}`,
    }));

/** Styles, characters and the like that feed the node, each with its whole description. */
export const useConnectedReferences = (id: string) => useParents(id, connectedReferencesOf);

export const connectedReferencesOf = (node: WorkflowNode, index: NodeIndex) =>
  parentsOf(node, index).filter(({ type }) => isReferenceNodeType(type));
