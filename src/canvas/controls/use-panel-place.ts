import { type RefObject, useLayoutEffect } from 'react';
import { indexNodes } from '../model/node-index.ts';
import { getNodeBox } from '../model/node-size.ts';
import { toScreen } from '../model/points.ts';
import { canvas } from '../store.ts';
import { visibleArea } from '../surface/surface-element.ts';
import { getControlZoomScale, placePanel, type Side } from './place-panel.ts';

/** In canvas units, as the card draws it. */
const NAME_HEIGHT = 28;

/** Moves the panel with its card and with the view, without rendering it again. */
export function usePanelPlace(id: string, panel: RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    let size = { width: 0, height: 0 };
    let visible = visibleArea();
    let side: Side | undefined;

    function settle() {
      const { nodes, viewport } = canvas.getState();
      const index = indexNodes(nodes);
      const node = index.get(id);
      if (!element || !node) return;
      const { left, top, right, bottom } = getNodeBox(node, index);
      const start = toScreen({ x: left, y: top }, viewport);
      const end = toScreen({ x: right, y: bottom }, viewport);
      const scale = getControlZoomScale(viewport.zoom);
      const drawn = scale * viewport.zoom;
      const card = { left: start.x, top: start.y, right: end.x, bottom: end.y };
      const nameHeight = NAME_HEIGHT * viewport.zoom;
      const drawnSize = { width: size.width * drawn, height: size.height * drawn };
      const place = placePanel({ ...card, nameHeight }, drawnSize, visible, side);
      side = place.side;
      // The panel lies in its card's frame, which moves and grows with the canvas.
      const [dx, dy] = [(place.x - start.x) / viewport.zoom, (place.y - start.y) / viewport.zoom];
      element.style.transform = `translate(${dx}px, ${dy}px) scale(${scale})`;
    }
    function measure() {
      if (!element) return;
      size = { width: element.offsetWidth, height: element.offsetHeight };
      visible = visibleArea();
      settle();
    }

    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    window.addEventListener('resize', measure);
    const unsubscribe = canvas.subscribe((state, before) => {
      if (state.viewport !== before.viewport || state.nodes !== before.nodes) settle();
    });
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', measure);
      unsubscribe();
    };
  }, [id, panel]);
}
