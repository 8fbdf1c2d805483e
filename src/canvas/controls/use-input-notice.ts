/*
 * Joins everything worth knowing about a node's inputs into one line of text, worked out afresh
 * from the nodes in the store. A node that no longer exists gives undefined, and one without
 * problems an empty text.
 */
import { isAudioNodeType } from '../../../shared/workflow-node.ts';
import { describeChangedInputs } from '../../document/changes/changed-inputs.ts';
import { withRepairedSettings } from '../../document/changes/find-repair.ts';
import { findUnknownInput } from '../../document/inputs/named-inputs.ts';
import { describeUnsent, getNodeFeed } from '../../document/inputs/node-feed.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';
import { useActiveModelIds } from '../../models/available-models.ts';
import { describeRequest, generationQueue } from '../../queue/index.ts';

export function useInputNotice(id: string) {
  const activeIds = useActiveModelIds();
  return useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    if (!node) return undefined;
    const unknown = findUnknownInput(node, index);
    // The feed is read with repaired settings, while the checks for unknown names and changed
    // inputs get the node as it is stored.
    const feed = getNodeFeed(withRepairedSettings(node, index, activeIds), index);
    const { inputs } = feed;
    // `every` is true for an empty list, so without the length check a node with no inputs would
    // get the message about sound.
    const isSoundAlone = inputs.length > 0 && inputs.every(({ type }) => isAudioNodeType(type));
    return [
      isSoundAlone && 'Sound alone doesn’t make a clip. Connect a picture or another clip as well.',
      generationQueue.findMeant([id]).length > 1 && describeRequest([id]),
      describeUnsent(feed),
      describeChangedInputs(node, index, activeIds),
      unknown && `The prompt names ${unknown}, which isn’t connected.`,
    ]
      .filter(Boolean)
      .join(' ');
  });
}
