import {
  ClipboardPaste,
  Combine,
  Copy,
  CopyPlus,
  Download,
  Files,
  Group,
  ImageDown,
  Images,
  Sparkles,
  Split,
  Trash2,
  Ungroup,
} from 'lucide-react';
import type { ActionContext } from '../actions/action.ts';
import { canvasActions } from '../actions/index.ts';
import { countNodeOutputs } from '../model/node-media.ts';
import { canvas } from '../store.ts';
import type { ActionEntry, MenuEntry, Submenu } from './menu-entries.ts';

const { generateSelection, groupNodes, ungroupNodes, combine, split } = canvasActions;
const { copy, duplicate, duplicateWithResults, deleteSelection, saveShown, saveAll } =
  canvasActions;

const duplicates: readonly MenuEntry[] = [
  { action: duplicate, icon: CopyPlus },
  { action: duplicateWithResults, icon: Files },
  'separator',
  { action: deleteSelection, icon: Trash2, isDangerous: true },
];

/** For one node. */
export function nodeEntries(context: ActionContext): readonly MenuEntry[] {
  return [
    ...(isPossible(saveShown, context)
      ? [saveEntry(context, 'Save to Device', 'This Item'), 'separator' as const]
      : []),
    { action: copy, icon: Copy },
    { action: { ...canvasActions.paste, isAvailable: () => false }, icon: ClipboardPaste },
    ...(isPossible(split, context) ? [{ action: split, icon: Split }] : []),
    ...duplicates,
  ];
}

/** For several nodes, or for a group. */
export function selectionEntries(context: ActionContext): readonly MenuEntry[] {
  const isGrouped = isPossible(ungroupNodes, context);
  const saveLabel = isGrouped ? 'Save All to Device' : 'Save Selected to Device';
  return [
    isGrouped ? { action: ungroupNodes, icon: Ungroup } : { action: groupNodes, icon: Group },
    { action: generateSelection, icon: Sparkles },
    'separator',
    saveEntry(context, saveLabel, 'Selected Items'),
    'separator',
    { action: copy, icon: Copy },
    ...(isPossible(combine, context) ? [{ action: combine, icon: Combine }] : []),
    ...duplicates,
  ];
}

const isPossible = ({ isAvailable }: ActionEntry['action'], context: ActionContext) =>
  isAvailable?.(context) !== false;

/** Asks which pictures are meant where a node has more than the one that it shows. */
function saveEntry(
  { nodeIds }: ActionContext,
  label: string,
  shown: string,
): ActionEntry | Submenu {
  const hasMore = nodeIds.some((id) => {
    const node = canvas.getNode(id);
    return node && countNodeOutputs(node) > 1;
  });
  if (!hasMore) return { action: saveShown, label, icon: Download };
  return {
    id: nodeIds.length > 1 ? 'selection-save-to-device' : 'node-save-to-device',
    label,
    icon: Download,
    width: 160,
    panelLabel: nodeIds.length > 1 ? 'Save selected nodes' : undefined,
    entries: [
      { action: saveShown, label: shown, icon: ImageDown },
      { action: saveAll, icon: Images },
    ],
  };
}
