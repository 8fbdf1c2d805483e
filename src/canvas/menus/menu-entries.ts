import {
  ClipboardPaste,
  Image,
  LayoutGrid,
  type LucideIcon,
  Redo2,
  Type,
  Undo2,
} from 'lucide-react';
import type { ActionContext, CanvasAction } from '../actions/action.ts';
import { canvasActions } from '../actions/index.ts';
import type { CanvasMenu } from './menu-store.ts';
import { nodeEntries, selectionEntries } from './selection-entries.ts';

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

const { addImage, addText, undo, redo, paste } = canvasActions;

const image = (label: string): ActionEntry => ({ action: addImage, label, icon: Image });
const text: ActionEntry = { action: addText, icon: Type };

const menus: Record<'global' | 'add-nodes', MenuContent> = {
  global: {
    width: 224,
    entries: [
      image('Image Node'),
      { id: 'more-nodes', label: 'More Nodes', icon: LayoutGrid, width: 192, entries: [text] },
      'separator',
      { action: undo, icon: Undo2 },
      { action: redo, icon: Redo2 },
      'separator',
      { action: paste, icon: ClipboardPaste },
    ],
  },
  'add-nodes': { title: 'Add Nodes', width: 224, entries: [image('Image'), text] },
};

const connectorMenus = {
  left: { title: 'Add Input', width: 224, entries: [image('Image'), text] },
  right: { title: 'Output To', width: 224, entries: [image('Image node')] },
};

/** A connector offers only what may be connected to it. */
export function contentOf(menu: CanvasMenu): MenuContent {
  const context = contextOf(menu);
  if (menu.kind === 'node-options') return { width: 208, entries: nodeEntries(context) };
  if (menu.kind === 'selection-options') return { width: 224, entries: selectionEntries(context) };
  if (menu.kind !== 'node-connector') return menus[menu.kind];
  const { entries, ...content } = connectorMenus[menu.side];
  return { ...content, entries: entries.filter(({ action }) => action.isAvailable?.(context)) };
}

export const contextOf = (menu: CanvasMenu): ActionContext => ({ nodeIds: [], ...menu });
