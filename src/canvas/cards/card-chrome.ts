import {
  isUploadedMediaNode,
  isVideoNode,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { useOpenMenu } from '../menus/menu-store.ts';
import { parentsOf } from '../model/connections.ts';
import { indexNodes } from '../model/node-index.ts';
import { isNodeSelected, useScene } from '../store.ts';

/** What surrounds a card: its panel and connectors, the connectors alone, or neither. */
export type CardChrome = 'panel' | 'connectors' | 'none';

const TYPES_WITH_PANEL: readonly NodeType[] = ['Image', 'Video'];
const TYPES_THAT_ONLY_FEED: readonly NodeType[] = ['Text', 'Audio'];

interface Circumstances {
  /** The only selected node, with no menu open. */
  isAlone: boolean;
  /** Dragged or held: the panel stays away until the next press. */
  isSuppressed: boolean;
  showsVideoFrame: boolean;
}

export function cardChromeOf(
  node: WorkflowNode,
  { isAlone, isSuppressed, showsVideoFrame }: Circumstances,
): CardChrome {
  if (!isAlone) return 'none';
  if (TYPES_THAT_ONLY_FEED.includes(node.type)) return 'connectors';
  const isGiven = isUploadedMediaNode(node) || (node.type === 'Image' && showsVideoFrame);
  const hasPanel =
    TYPES_WITH_PANEL.includes(node.type) &&
    !isGiven &&
    !isSuppressed &&
    node.videoMode !== 'draft-enhance' &&
    !node.prompt.startsWith('Extract panel #');
  if (hasPanel) return 'panel';
  return isGiven || node.isEditedAsset ? 'connectors' : 'none';
}

export function useCardChrome(id: string): CardChrome {
  const isMenuOpen = useOpenMenu(({ menu }) => menu !== undefined);
  const isSuppressed = useGestures((state) => state.suppressedChromeNodeIds.includes(id));
  return useScene((state) => {
    const index = indexNodes(state.nodes);
    const node = index.get(id);
    const isAlone =
      !isMenuOpen &&
      state.selectionDisplayMode === 'box' &&
      state.selectedNodeIds.length === 1 &&
      isNodeSelected(state, id);
    if (!node || !isAlone) return 'none';
    const showsVideoFrame = parentsOf(node, index).some(
      (parent) => isVideoNode(parent) && parent.resultUrl,
    );
    return cardChromeOf(node, { isAlone, isSuppressed, showsVideoFrame });
  });
}
