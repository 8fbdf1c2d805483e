import type { ScreenPoint } from '../../document/places/points.ts';

/** What an action works on: the nodes it was called for, and where the pointer was. */
export interface ActionContext {
  nodeIds: readonly string[];
  point?: ScreenPoint;
  /** The side of the connector from which the action was called. */
  side?: 'left' | 'right';
  /** When the menu was opened from which the action was called. Its entry says what was true then. */
  shownAt?: number;
}

/**
 * One thing that a person can do on the canvas. Buttons, menu entries and shortcuts that do the same run
 * the same action. An action that is not in `canvasActions` has no shortcut.
 */
export interface CanvasAction {
  id: string;
  label: string;
  /**
   * The keys as `KeyboardEvent.key` names them, with "Mod" for Command or Control, such as
   * "Mod+Shift+Z". Menus show the first shortcut. One without a modifier works whatever else is held.
   */
  shortcuts?: readonly string[];
  /**
   * The browser sends its own event for these keys (copy, paste), so the shortcut list leaves them
   * alone.
   */
  isSystemShortcut?: true;
  /** Repeats while its keys are held. Other actions run once for each press. */
  repeats?: true;
  /** Otherwise menus leave it out or show it disabled, and its shortcuts are left to the browser. */
  isAvailable?(context: ActionContext): boolean;
  /** The reason why the action can't run now, for cases where the canvas doesn't show it. */
  refusal?(): string | undefined;
  run(context: ActionContext): void;
}
