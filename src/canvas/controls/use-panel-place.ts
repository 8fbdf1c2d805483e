import { type RefObject, useMemo } from 'react';
import { isVideoNodeType, type Viewport } from '../../../shared/workflow-node.ts';
import {
  getNodeBox,
  getNodeBoxes,
  getRoomBelow,
  NAME_HEIGHT,
} from '../../document/places/node-size.ts';
import { type Box, boxesMeet, toCanvasBox, toScreenBox } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import type { Room } from '../surface/surface-element.ts';
import { flightTarget } from '../view/fly-to.ts';
import { panelAside } from '../view/prompt-panel.ts';
import { type FloatingControl, useFloatingPlace } from '../view/use-floating-place.ts';
import { getControlZoomScale, placePanel, type Side } from './place-panel.ts';

/** Below this zoom, cards are too small to be looked at. */
const NEIGHBOURS_FROM = 0.3;
/** Widths that differ by less give the panel the same height. */
const SIMILAR_WIDTH = 24;

export function usePanelPlace(id: string, panel: RefObject<HTMLElement | null>) {
  useFloatingPlace(
    panel,
    useMemo(() => floatAt(id), [id]),
  );
}

function floatAt(id: string): FloatingControl {
  let side: Side | undefined;
  let isNarrow = false;
  /** The panel's last size, with all the width that it would like and with less. */
  let full = { width: 0, height: 0 };
  let narrow = { width: 0, height: 0 };
  const heightAt = (width: number) =>
    Math.abs(width - narrow.width) < SIMILAR_WIDTH
      ? narrow.height
      : full.height * Math.sqrt(full.width / width);
  return {
    owner() {
      const index = canvas.getNodeIndex();
      const node = index.get(id);
      return node && getNodeBox(node, index);
    },
    scale: getControlZoomScale,
    place(card, size, room, zoom, isSteady) {
      if (isNarrow) narrow = size;
      else full = size;
      const shown = { ...card, zoom, hasPlayer: hasPlayer(id) };
      const panelSize = { ...full, heightAt };
      const space = { ...room, neighbours: neighboursOf(id, room.surface, flightTarget()) };
      // Where its card will be taller and leave no room below, it waits beside or above it from the start.
      const growth = growthOf(id) * zoom;
      const later =
        growth > 0
          ? placePanel(taller(shown, growth), panelSize, deeper(space, growth), side, isSteady).side
          : 'below';
      const place =
        later === 'below'
          ? placePanel(shown, panelSize, space, side, isSteady)
          : placePanel(shown, panelSize, space, later, true);
      if (isShown(card, room)) side = place.side;
      panelAside.cardId = side === 'below' ? undefined : id;
      isNarrow = place.width !== undefined;
      return place;
    },
  };
}

/**
 * Whether one looks at the card, rather than at the assistant or another panel that has opened over it. The view
 * is about to move for that one, and the panel then returns to its side.
 */
function isShown(card: Box, { surface, visible }: Room) {
  const middle = (Math.max(card.left, surface.left) + Math.min(card.right, surface.right)) / 2;
  return middle > visible.left && middle < visible.right;
}

function hasPlayer(id: string) {
  const node = canvas.getNode(id);
  return node !== undefined && isVideoNodeType(node.type) && Boolean(node.resultUrl);
}

function growthOf(id: string) {
  const node = canvas.getNode(id);
  return node ? getRoomBelow(node) : 0;
}

const taller = <Part extends Box>(box: Part, by: number): Part => ({
  ...box,
  bottom: box.bottom + by,
});

/** The view will move for a card that grows out of the window. */
const deeper = <Space extends Pick<Room, 'surface' | 'visible'>>(
  space: Space,
  by: number,
): Space => ({
  ...space,
  surface: taller(space.surface, by),
  visible: taller(space.visible, by),
});

/** The other cards in the window with their titles, in screen pixels. */
function neighboursOf(id: string, surface: Box, viewport: Viewport): Box[] {
  if (viewport.zoom < NEIGHBOURS_FROM) return [];
  const { nodes } = canvas.getState();
  const inView = toCanvasBox(surface, viewport);
  return getNodeBoxes(nodes).flatMap((box, i) => {
    if (nodes[i]?.id === id || !boxesMeet(box, inView)) return [];
    return toScreenBox({ ...box, top: box.top - NAME_HEIGHT }, viewport);
  });
}
