import {
  isReferenceNodeType,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { isOnlySelected, useScene } from '../../document/store.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { useOpenMenu } from '../activity/menu-store.ts';
import { useIsEdited } from '../references/reference-edit.ts';
import { hasPromptPanel, isGiven } from '../view/prompt-panel.ts';

/** The controls around a card: the panel and the connectors, the connectors alone, or none. */
type CardChrome = 'panel' | 'connectors' | 'none';

const TYPES_WITHOUT_PANEL: readonly NodeType[] = ['Text', 'Audio', 'Video Trim', 'Audio Trim'];

interface Circumstances {
  /** It is the only selected node, and no menu is open. */
  isAlone: boolean;
  /** The card was dragged or held, so its panel stays hidden until the next press. */
  suppressNodeChrome: boolean;
  /** A reference card that is being edited. */
  isEdited: boolean;
}

export function cardChromeOf(
  node: WorkflowNode,
  { isAlone, suppressNodeChrome, isEdited }: Circumstances,
): CardChrome {
  if (!isAlone) return 'none';
  if (TYPES_WITHOUT_PANEL.includes(node.type)) return 'connectors';
  if (isReferenceNodeType(node.type))
    return isEdited && !suppressNodeChrome ? 'panel' : 'connectors';
  if (hasPromptPanel(node) && !suppressNodeChrome) return 'panel';
  const isMade = node.isEditedAsset || node.videoMode === 'draft-enhance';
  return isGiven(node) || isMade ? 'connectors' : 'none';
}

export function useCardChrome(id: string): CardChrome {
  const isMenuOpen = useOpenMenu(({ menu }) => menu !== undefined);
  const suppressNodeChrome = useGestures((state) => state.suppressedChromeNodeIds.includes(id));
  const isEdited = useIsEdited(id);
  return useScene((state) => {
    const node = indexNodes(state.nodes).get(id);
    const isAlone =
      !isMenuOpen && state.selectionDisplayMode === 'box' && isOnlySelected(state, id);
    if (!node || !isAlone) return 'none';
    return cardChromeOf(node, { isAlone, suppressNodeChrome, isEdited });
  });
}
