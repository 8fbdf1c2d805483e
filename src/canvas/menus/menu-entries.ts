import {
  CopyPlus,
  Files,
  Image,
  LayoutGrid,
  type LucideIcon,
  Redo2,
  Trash2,
  Type,
  Undo2,
} from 'lucide-react';
import type { ActionContext, CanvasAction } from '../actions/action.ts';
import { canvasActions } from '../actions/index.ts';
import type { CanvasMenu } from './menu-store.ts';

export interface ActionEntry {
  action: CanvasAction;
  icon: LucideIcon;
  /** Where the menu calls it otherwise. */
  label?: string;
  isDangerous?: boolean;
}

export interface Submenu {
  id: string;
  label: string;
  icon: LucideIcon;
  width: number;
  entries: readonly ActionEntry[];
}

export type MenuEntry = ActionEntry | Submenu | 'separator';

export interface MenuContent {
  title?: string;
  width: number;
  entries: readonly MenuEntry[];
}

const { addImage, addText, undo, redo, duplicate, duplicateWithResults, deleteSelection } =
  canvasActions;

const image = (label: string): ActionEntry => ({ action: addImage, label, icon: Image });
const text: ActionEntry = { action: addText, icon: Type };

const copyAndDelete: readonly MenuEntry[] = [
  { action: duplicate, icon: CopyPlus },
  { action: duplicateWithResults, icon: Files },
  'separator',
  { action: deleteSelection, icon: Trash2, isDangerous: true },
];

const menus: Record<Exclude<CanvasMenu['kind'], 'node-connector'>, MenuContent> = {
  global: {
    width: 224,
    entries: [
      image('Image Node'),
      { id: 'more-nodes', label: 'More Nodes', icon: LayoutGrid, width: 192, entries: [text] },
      'separator',
      { action: undo, icon: Undo2 },
      { action: redo, icon: Redo2 },
    ],
  },
  'add-nodes': { title: 'Add Nodes', width: 224, entries: [image('Image'), text] },
  'node-options': { width: 208, entries: copyAndDelete },
  'selection-options': { width: 224, entries: copyAndDelete },
};

const connectorMenus = {
  left: { title: 'Add Input', width: 224, entries: [image('Image'), text] },
  right: { title: 'Output To', width: 224, entries: [image('Image node')] },
};

/** A connector offers only what may be connected to it. */
export function contentOf(menu: CanvasMenu): MenuContent {
  if (menu.kind !== 'node-connector') return menus[menu.kind];
  const { entries, ...content } = connectorMenus[menu.side];
  const context = contextOf(menu);
  return { ...content, entries: entries.filter(({ action }) => action.isAvailable?.(context)) };
}

export const contextOf = (menu: CanvasMenu): ActionContext => ({ nodeIds: [], ...menu });
