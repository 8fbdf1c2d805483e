import { createAccountStore } from '../../backend/kept-for-account.ts';
import type { ScreenPoint } from '../../document/places/points.ts';

/** The open menu, and the point or nodes that it was opened for. */
export type ContextMenuState =
  /** Without a point, the menu was opened by keyboard and stands in the middle of the view. */
  | { kind: 'global' | 'add-nodes'; point?: ScreenPoint }
  | { kind: 'node-options' | 'selection-options'; nodeIds: readonly string[]; point: ScreenPoint }
  | {
      kind: 'node-connector';
      /** The node of the connector. With several nodes, all of them are connected to the new node. */
      nodeIds: readonly string[];
      side: 'left' | 'right';
      /** Where a line was dropped. Without it, the menu stands at the connector. */
      point?: ScreenPoint;
      /**
       * By keyboard, the menu also offers nodes that are on the canvas; a pointer draws a line to them.
       */
      isByKeys?: boolean;
    };

interface OpenMenu {
  menu?: ContextMenuState;
  /** Counts the opened menus. A menu that replaces another one gets new state by it. */
  count: number;
}

export const useOpenMenu = createAccountStore<OpenMenu>(() => ({ count: 0 }));

export const openMenu = (menu: ContextMenuState) =>
  useOpenMenu.setState(({ count }) => ({ menu, count: count + 1 }));

export const closeMenu = () => {
  if (useOpenMenu.getState().menu) useOpenMenu.setState({ menu: undefined });
};
