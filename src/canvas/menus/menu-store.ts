import { create } from 'zustand';
import type { ScreenPoint } from '../model/points.ts';

/** The menu that is open on the canvas, and what it was opened for. */
export type CanvasMenu =
  | { kind: 'canvas'; point: ScreenPoint }
  | { kind: 'node'; nodeId: string; point: ScreenPoint }
  | {
      kind: 'selection';
      nodeIds: readonly string[];
      scope: 'selection' | 'group';
      point: ScreenPoint;
    }
  | {
      kind: 'connector';
      /** The node whose connector it is; with several, all of them feed what is created. */
      nodeIds: readonly string[];
      side: 'left' | 'right';
      /** Where the connection was dropped; without it the menu stands at the connector. */
      point?: ScreenPoint;
    };

export const useOpenMenu = create<{ menu?: CanvasMenu }>(() => ({}));

export const openMenu = (menu: CanvasMenu) => useOpenMenu.setState({ menu });
export const closeMenu = () => useOpenMenu.setState({ menu: undefined });
