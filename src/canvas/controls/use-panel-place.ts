import { type RefObject, useMemo } from 'react';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { canvas } from '../../document/store.ts';
import { type FloatingControl, useFloatingPlace } from '../surface/use-floating-place.ts';
import { getControlZoomScale, placePanel, type Side } from './place-panel.ts';

/** The height of the title above a card, in canvas units. */
const NAME_HEIGHT = 28;

export function usePanelPlace(id: string, panel: RefObject<HTMLElement | null>) {
  useFloatingPlace(
    panel,
    useMemo(() => floatAt(id), [id]),
  );
}

function floatAt(id: string): FloatingControl {
  let side: Side | undefined;
  return {
    owner() {
      const index = indexNodes(canvas.getState().nodes);
      const node = index.get(id);
      return node && getNodeBox(node, index);
    },
    scale: getControlZoomScale,
    place(card, size, visible, zoom) {
      const place = placePanel({ ...card, nameHeight: NAME_HEIGHT * zoom }, size, visible, side);
      side = place.side;
      return place;
    },
  };
}
