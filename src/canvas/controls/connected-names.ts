import { useShallow } from 'zustand/react/shallow';
import { isReferenceNodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { parentsOf } from '../../document/inputs/connections.ts';
import { getPromptSources } from '../../document/inputs/prompt.ts';
import { indexNodes, type NodeIndex } from '../../document/node-index.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { useScene } from '../../document/store.ts';
import { classifyInputNodes } from '../../models/video-mode.ts';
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
  useParents(id, connectedPicturesOf).map((parent, index) => ({
    id: parent.id,
    name: parent.title || parent.type,
    category: 'Connected',
    url: shownPicture(parent)?.url,
    words: `image ${index + 1}`,
  }));

/** A clip is a picture too for an image: its last frame. */
const connectedPicturesOf = (node: WorkflowNode, index: NodeIndex) => {
  const sources = getConnectedInputs(node, index).map(({ source }) => source);
  return node.type === 'Video' ? classifyInputNodes(sources).imageInputNodes : sources;
};

/** Styles, characters and the like that feed the node, each with its whole description. */
export const useConnectedReferences = (id: string) => useParents(id, connectedReferencesOf);

export const connectedReferencesOf = (node: WorkflowNode, index: NodeIndex) =>
  parentsOf(node, index).filter(({ type }) => isReferenceNodeType(type));

/** Texts that feed the node: they are sent before its own words. */
export const useConnectedTexts = (id: string) =>
  useParents(id, (node, index) => {
    const sources = new Set<object>(getPromptSources(node, index));
    return parentsOf(node, index).filter((parent) => parent.type === 'Text' && sources.has(parent));
  });
