/*
 * Builds the entries of the menus for one node and for several. Both builders ask the actions
 * themselves what is possible in the context, and leave out what isn't unless a disabled entry is
 * worth explaining. Saving, and in the node menu also adding to the chat, is a plain entry or a
 * submenu, depending on whether the nodes hold more than they show.
 */
import {
  Bug,
  ClipboardPaste,
  Combine,
  Copy,
  CopyPlus,
  Download,
  Files,
  Group,
  Image,
  ImageDown,
  Images,
  Maximize2,
  MessageSquarePlus,
  Pencil,
  Sparkles,
  Split,
  Trash2,
  Ungroup,
  UserRoundPlus,
  Workflow,
} from 'lucide-react';
import { isImageLikeNode } from '../../../shared/workflow-node.ts';
import { countNodeOutputs } from '../../document/results/node-media.ts';
import { canvas } from '../../document/store.ts';
import type { ActionContext } from '../actions/action.ts';
import { countGenerations, describeTheirCost } from '../actions/generate-selection.ts';
import { canvasActions } from '../actions/index.ts';
import type { ActionEntry, MenuEntry, Submenu } from './menu-entry.ts';

const { generateSelection, groupNodes, ungroupNodes, combine, split } = canvasActions;
const { copy, duplicate, duplicateWithResults, deleteSelection } = canvasActions;
const { saveShown, saveAll, viewMedia, createAsset, editPicture } = canvasActions;
const { addShownToChat, addAllToChat, copyRunData } = canvasActions;

const separator = 'separator' as const;

/**
 * Ends both menus, so that deleting stands last in each, behind a separator.
 */
const duplicates: readonly MenuEntry[] = [
  { action: duplicate, icon: CopyPlus },
  { action: duplicateWithResults, icon: Files },
  'separator',
  { action: deleteSelection, icon: Trash2, isDangerous: true },
];

/**
 * Save, chat and the separator after them hang on one test, so the separator never stays behind
 * alone. Paste is shown but can't be chosen: a copy of its action gets an `isAvailable` that
 * answers false, which leaves the shared action as it is for the canvas menu.
 */
export function nodeEntries(context: ActionContext): readonly MenuEntry[] {
  return [
    ...(isPossible(editPicture, context) ? [{ action: editPicture, icon: Pencil }] : []),
    {
      action: createAsset,
      icon: UserRoundPlus,
      disabledReason: 'Only for nodes with a picture.',
    },
    ...(isPossible(viewMedia, context) ? [{ action: viewMedia, icon: Maximize2 }] : []),
    ...(isPossible(saveShown, context)
      ? [saveEntry(context, 'Save to Device', 'This Item'), chatEntry(context), separator]
      : []),
    { action: copy, icon: Copy },
    ...runDataEntry(context),
    {
      action: { ...canvasActions.paste, isAvailable: () => false },
      icon: ClipboardPaste,
      disabledReason: 'Right-click the empty canvas to paste.',
    },
    ...(isPossible(split, context) ? [{ action: split, icon: Split }] : []),
    ...duplicates,
  ];
}

/** The menu entries for several nodes, or for a group. */
export function selectionEntries(context: ActionContext): readonly MenuEntry[] {
  // Whether ungrouping is possible tells a group from a loose selection. It switches the first
  // entry, the label for saving and the blueprint entry.
  const isSelectionGrouped = isPossible(ungroupNodes, context);
  const saveLabel = isSelectionGrouped ? 'Save All to Device' : 'Save Selected to Device';
  return [
    isSelectionGrouped
      ? { action: ungroupNodes, icon: Ungroup }
      : { action: groupNodes, icon: Group },
    {
      action: generateSelection,
      count: countGenerations(context),
      details: describeTheirCost(context),
      icon: Sparkles,
      disabledReason: 'Only with image and video nodes at rest.',
    },
    ...(isSelectionGrouped ? [{ action: canvasActions.saveGroupAsBlueprint, icon: Workflow }] : []),
    'separator',
    { action: viewMedia, label: 'View Full Screen', icon: Maximize2 },
    saveEntry(context, saveLabel, 'Selected Items'),
    { action: addShownToChat, icon: MessageSquarePlus },
    {
      action: createAsset,
      icon: UserRoundPlus,
      disabledReason: 'Only with image nodes. Max 4.',
    },
    'separator',
    { action: copy, icon: Copy },
    ...runDataEntry(context),
    ...(isPossible(combine, context) ? [{ action: combine, icon: Combine }] : []),
    ...duplicates,
  ];
}

/**
 * An action without `isAvailable` counts as possible; only `false` rules it out. The builders
 * above can use this constant because they are called after the module has loaded.
 */
const isPossible = ({ isAvailable }: ActionEntry['action'], context: ActionContext) =>
  isAvailable?.(context) !== false;

/**
 * A list of one or none, so that both menus can spread it in place.
 */
const runDataEntry = (context: ActionContext): readonly ActionEntry[] =>
  isPossible(copyRunData, context) ? [{ action: copyRunData, icon: Bug }] : [];

/** Whether "all" is more than what the nodes show. The menu of a single clip is about the take that it shows. */
const hasMoreThanShown = ({ nodeIds }: ActionContext) =>
  nodeIds.some((id) => {
    const node = canvas.getNode(id);
    // A single node with 3 outputs counts only if it is image-like; chosen together with another
    // node, it counts whatever its type. A node that is no longer found doesn't count.
    return node && countNodeOutputs(node) > 1 && (nodeIds.length > 1 || isImageLikeNode(node));
  });

/**
 * Used by the node menu alone; the selection menu adds `addShownToChat` directly. The submenu
 * borrows the label of that action, so the entry reads the same in both forms.
 */
function chatEntry(context: ActionContext): ActionEntry | Submenu {
  if (!hasMoreThanShown(context)) return { action: addShownToChat, icon: MessageSquarePlus };
  return {
    id: 'node-add-to-chat',
    label: addShownToChat.label,
    icon: MessageSquarePlus,
    width: 160,
    entries: [
      { action: addShownToChat, label: 'Current item', icon: Image },
      { action: addAllToChat, icon: Images },
    ],
  };
}

/**
 * The entry for saving. Where nodes have more pictures than they show, it opens a submenu with "all".
 */
function saveEntry(context: ActionContext, label: string, shown: string): ActionEntry | Submenu {
  const { nodeIds } = context;
  // The plain entry saves at once and has no use for `shown`. Its reason matters to the selection
  // menu, which adds the entry without asking whether saving is possible; `nodeEntries` asks
  // first.
  if (!hasMoreThanShown(context)) {
    return {
      action: saveShown,
      label,
      icon: Download,
      disabledReason: 'There is nothing to save yet.',
    };
  }
  // The number of nodes chooses the id and the panel's name, so the two menus can be told apart.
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
