import { isAudioNodeType } from '../../../shared/workflow-node.ts';
import { describeChangedInputs } from '../../document/changes/changed-inputs.ts';
import { findUnknownInput } from '../../document/inputs/named-inputs.ts';
import { getNodeFeed } from '../../document/inputs/node-feed.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';
import { useActiveModelIds } from '../../models/available-models.ts';

export function useInputNotice(id: string) {
  const activeIds = useActiveModelIds();
  return useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    if (!node) return undefined;
    const unknown = findUnknownInput(node, index);
    const { inputs } = getNodeFeed(node, index);
    const isSoundAlone = inputs.length > 0 && inputs.every(({ type }) => isAudioNodeType(type));
    return [
      isSoundAlone && 'Sound alone doesn’t make a clip. Connect a picture or another clip as well.',
      describeChangedInputs(node, index, activeIds),
      unknown && `The prompt names ${unknown}, which isn’t connected.`,
    ]
      .filter(Boolean)
      .join(' ');
  });
}
