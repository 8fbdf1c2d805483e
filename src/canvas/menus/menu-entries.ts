/*
 * Decides what each kind of context menu holds. `menuContentOf` turns the menu's state into an
 * action context and chooses by `kind`: the menus of nodes and selections are built from that
 * context, the connector's menu filters a list chosen by side and source, and the remaining kinds
 * come from a fixed table. The entry constants stand in several lists at once, so a variant is
 * spread into a new object instead of changing the shared one.
 */
import {
  AudioLines,
  Clapperboard,
  ClipboardPaste,
  Image,
  Images,
  LayoutGrid,
  Link,
  PersonStanding,
  Redo2,
  ScanText,
  Scissors,
  Snowflake,
  StepForward,
  Type,
  Undo2,
  Upload,
  Video,
  WandSparkles,
} from 'lucide-react';
import { MORLAVEX_PAYS } from '../../../shared/morlavex-managed-models.ts';
import { isAudioNodeType, isVideoNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import type { ActionContext } from '../actions/action.ts';
import { canvasActions } from '../actions/index.ts';
import type { ContextMenuState } from '../activity/menu-store.ts';
import { existingNodes } from './existing-nodes.ts';
import type { ActionEntry, MenuEntry } from './menu-entry.ts';
import { nodeEntries, selectionEntries } from './selection-entries.ts';

interface MenuContent {
  title?: string;
  width: number;
  entries: readonly MenuEntry[];
}

const { addImage, addVideo, addText, addAudio, undo, redo, paste } = canvasActions;
const uploadEntry: ActionEntry = { action: canvasActions.upload, icon: Upload };
const trims = {
  video: { action: canvasActions.addVideoTrim, icon: Scissors },
  audio: { action: canvasActions.addAudioTrim, icon: Scissors },
} satisfies Record<string, ActionEntry>;
const { editVideo, motionControl, enhanceDraft } = canvasActions;

/**
 * The label is a parameter because the same action is named by its menu: "Image Node" in the
 * global menu, "Image" under "Add Nodes" and "Image node" as an output.
 */
const image = (label: string): ActionEntry => ({ action: addImage, label, icon: Image });
const video = (label: string): ActionEntry => ({ action: addVideo, label, icon: Video });
const text: ActionEntry = { action: addText, icon: Type };
const audio = (label: string): ActionEntry => ({ action: addAudio, label, icon: AudioLines });
const link: ActionEntry = { action: canvasActions.addLink, label: 'Link Node', icon: Link };

const menus: Record<'global' | 'add-nodes', MenuContent> = {
  global: {
    width: 224,
    entries: [
      uploadEntry,
      { action: canvasActions.addAssets, icon: Images },
      'separator',
      image('Image Node'),
      video('Video Node'),
      {
        id: 'more-nodes',
        label: 'More Nodes',
        icon: LayoutGrid,
        width: 192,
        entries: [text, audio('Audio Node'), trims.audio, 'separator', link],
      },
      'separator',
      { action: undo, icon: Undo2 },
      { action: redo, icon: Redo2 },
      'separator',
      { action: paste, icon: ClipboardPaste },
    ],
  },
  'add-nodes': {
    title: 'Add Nodes',
    width: 224,
    entries: [image('Image'), video('Video'), link, text, audio('Audio'), trims.video, trims.audio],
  },
};

const inputs = [uploadEntry, image('Image'), video('Video'), audio('Audio'), text];
const outputs = [
  image('Image node'),
  video('Video node'),
  { action: canvasActions.analyzeImage, icon: ScanText, details: MORLAVEX_PAYS },
];
/**
 * When nothing is possible, `connectorMenu` spreads each entry over its general reason. The video
 * entry thus keeps the reason given here, while the trim, which has none, gets "This node takes no
 * inputs."
 */
const outputsOfSound: readonly ActionEntry[] = [
  trims.audio,
  {
    ...video('Video node'),
    disabledReason: 'None of your video models takes sounds.',
  },
];
/**
 * "Freeze Frame" and "Video Extend" run the same actions as the plain image and video entries;
 * only the label and the icon differ.
 */
const outputsOfClip: readonly ActionEntry[] = [
  { action: enhanceDraft, icon: WandSparkles },
  { action: addImage, label: 'Freeze Frame', icon: Snowflake },
  { action: addVideo, label: 'Video Extend', icon: StepForward },
  { action: editVideo, icon: Clapperboard },
  { action: motionControl, icon: PersonStanding },
  { ...trims.video, label: 'Trim' },
];

/** The menu of a connector, with the node types that can be connected to it. */
function connectorMenu(context: ActionContext, isByKeys = false): MenuContent {
  // With several nodes the first one alone decides which outputs are offered, though the filter
  // below hands the whole context to each action.
  const source = canvas.getNode(context.nodeIds[0] ?? '');
  const isLeft = context.side === 'left';
  const offered = isLeft ? inputs : outputsOf(source);
  // Only an explicit `false` drops an entry, so an action without `isAvailable` stays. Existing
  // nodes count as possible too: one of them is enough to keep the disabled list away.
  const possible = [
    ...offered.filter(({ action }) => action.isAvailable?.(context) !== false),
    ...(isByKeys ? existingNodes(context) : []),
  ];
  return {
    title: isLeft ? 'Add Input' : 'Output To',
    width: 224,
    // If nothing can be connected, the entries are shown disabled.
    entries:
      possible.length > 0
        ? possible
        : offered.map((entry) => ({ disabledReason: 'This node takes no inputs.', ...entry })),
  };
}

/**
 * A source that isn't found gets the general outputs, like any node that is neither video nor
 * audio.
 */
function outputsOf(source: WorkflowNode | undefined) {
  if (source && isVideoNode(source)) return outputsOfClip;
  return source && isAudioNodeType(source.type) ? outputsOfSound : outputs;
}

export function menuContentOf(menu: ContextMenuState): MenuContent {
  const context = actionContextOf(menu);
  switch (menu.kind) {
    case 'node-options':
      return { width: 208, entries: nodeEntries(context) };
    case 'selection-options':
      return { width: 224, entries: selectionEntries(context) };
    case 'node-connector':
      return connectorMenu(context, menu.isByKeys);
    // The kinds left over are keys of `menus`, and their content doesn't depend on the context.
    default:
      return menus[menu.kind];
  }
}

/**
 * The empty list comes first, so the menu's own `nodeIds` replace it where there are some, and
 * actions can read a list for the other kinds as well. Further fields, such as `side`, come along
 * with the spread.
 */
export const actionContextOf = (menu: ContextMenuState): ActionContext => ({
  nodeIds: [],
  ...menu,
});
