import type { LucideIcon } from 'lucide-react';
import type { CanvasAction } from '../actions/action.ts';

export interface ActionEntry {
  action: CanvasAction;
  icon: LucideIcon;
  /** The text of the entry, where it differs from the action's name. */
  label?: string;
  /** How many nodes it concerns, written after the label. */
  count?: string;
  /** The tooltip: what one should know before choosing it. */
  details?: string;
  isDangerous?: boolean;
  /** The tooltip of a disabled entry: why it can't be chosen. */
  disabledReason?: string;
}

export interface Submenu {
  id: string;
  label: string;
  icon: LucideIcon;
  width: number;
  /** The name of the submenu's panel for screen readers, where it differs from the entry's text. */
  panelLabel?: string;
  entries: readonly (ActionEntry | 'separator')[];
}

export type MenuEntry = ActionEntry | Submenu | 'separator';
