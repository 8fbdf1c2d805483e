import { create } from 'zustand';
import type { ScreenPoint } from '../../document/places/points.ts';

/** The menu that is open on the canvas, and what it was opened for. */
export type CanvasMenu =
  /** Opened by a key, it was called for no place in particular. */
  | { kind: 'global' | 'add-nodes'; point?: ScreenPoint }
  | { kind: 'node-options' | 'selection-options'; nodeIds: readonly string[]; point: ScreenPoint }
  | {
      kind: 'node-connector';
      /** The node whose connector it is; with several, all of them feed what is created. */
      nodeIds: readonly string[];
      side: 'left' | 'right';
      /** Where the connection was dropped; without it the menu stands at the connector. */
      point?: ScreenPoint;
      /** A pointer would simply draw a connection to what is there already. */
      isByKeys?: boolean;
    };

interface OpenMenu {
  menu?: CanvasMenu;
  /** Each menu that opens is one of its own, also when it takes another one's place. */
  count: number;
}

export const useOpenMenu = create<OpenMenu>(() => ({ count: 0 }));

export const openMenu = (menu: CanvasMenu) =>
  useOpenMenu.setState(({ count }) => ({ menu, count: count + 1 }));

export const closeMenu = () => {
  if (useOpenMenu.getState().menu) useOpenMenu.setState({ menu: undefined });
};
