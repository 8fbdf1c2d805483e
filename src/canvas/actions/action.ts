import type { ScreenPoint } from '../../document/places/points.ts';

/** What an action works on: the nodes it was called for, and where the pointer was. */
export interface ActionContext {
  nodeIds: readonly string[];
  point?: ScreenPoint;
  /** The side of the connector from which it was called. */
  side?: 'left' | 'right';
}

/**
 * One thing that a person can do. Buttons, menu entries and shortcuts that do the same run the same
 * action, and what is not in the list of actions is not shown anywhere.
 */
export interface CanvasAction {
  id: string;
  label: string;
  /**
   * As `KeyboardEvent.key` with "Mod" for Command or Control, such as "Mod+Shift+Z"; menus show the
   * first. Without a modifier the key counts whatever else is held.
   */
  shortcuts?: readonly string[];
  /** The browser tells of these keys by an event of its own, as it does when a menu asks for it. */
  isSystemShortcut?: true;
  /** Goes on while its keys are held. Anything else happens once, however long they are. */
  repeats?: true;
  isAvailable?(context: ActionContext): boolean;
  /** Why it can't be done right now, where that isn't plain to see. */
  refusal?(): string | undefined;
  run(context: ActionContext): void;
}
