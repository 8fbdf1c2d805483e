import { type RefObject, useLayoutEffect } from 'react';
import { type Box, type ScreenPoint, toScreen } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';
import { canvas } from '../../document/store.ts';
import { visibleArea, watchVisibleArea } from './surface-element.ts';

/**
 * A control that belongs to something on the canvas, but keeps its size on the screen and stays in view.
 */
export interface FloatingControl {
  /** The box of what the control belongs to, in canvas units. */
  owner(): Box | undefined;
  /** The control's scale within the canvas at this zoom. */
  scale(zoom: number): number;
  /** The control's place. All values are in screen pixels. */
  place(owner: Box, control: Size, visible: Box, zoom: number): ScreenPoint;
}

/**
 * How long a control stays under the pointer after its owner has changed, so that a second click still
 * hits.
 */
const HOLD_MS = 2000;

/** Moves the control with its owner and with the view, without rendering it again. */
export function useFloatingPlace(
  control: RefObject<HTMLElement | null>,
  { owner, scale, place }: FloatingControl,
) {
  useLayoutEffect(() => {
    const element = control.current;
    if (!element) return;
    let size = { width: 0, height: 0 };
    let visible = visibleArea();
    let settledAt: Box | undefined;
    let isPointedAt = false;
    let hold: ReturnType<typeof setTimeout> | undefined;

    function settle() {
      clearTimeout(hold);
      hold = undefined;
      const { viewport } = canvas.getState();
      const box = owner();
      settledAt = box;
      if (!element || !box) return;
      const start = toScreen({ x: box.left, y: box.top }, viewport);
      const end = toScreen({ x: box.right, y: box.bottom }, viewport);
      const grown = scale(viewport.zoom);
      const drawn = grown * viewport.zoom;
      const { x, y } = place(
        { left: start.x, top: start.y, right: end.x, bottom: end.y },
        { width: size.width * drawn, height: size.height * drawn },
        visible,
        viewport.zoom,
      );
      const [dx, dy] = [(x - start.x) / viewport.zoom, (y - start.y) / viewport.zoom];
      element.style.transform = `translate(${dx}px, ${dy}px) scale(${grown})`;
    }
    function measure() {
      if (!element) return;
      size = { width: element.offsetWidth, height: element.offsetHeight };
      visible = visibleArea();
    }

    /**
     * Places the control again. While the pointer is on it, it first stays where it is, even if it or
     * its owner has changed its size.
     */
    function follow() {
      const box = owner();
      const isInPlace = box?.left === settledAt?.left && box?.top === settledAt?.top;
      if (isPointedAt && isInPlace) hold ??= setTimeout(settle, HOLD_MS);
      else settle();
    }
    const onPoint = ({ pointerType }: PointerEvent) => {
      isPointedAt = pointerType !== 'touch';
    };
    const onLeave = () => {
      isPointedAt = false;
      settle();
    };
    /** While a person types in the control, it may move at once: nothing in it is being clicked. */
    const onWrite = () => {
      isPointedAt = false;
    };
    const onResize = () => {
      measure();
      follow();
    };
    const onOtherView = () => {
      measure();
      settle();
    };

    onOtherView();
    element.addEventListener('pointerenter', onPoint);
    element.addEventListener('pointerdown', onPoint);
    element.addEventListener('pointerleave', onLeave);
    element.addEventListener('input', onWrite);
    const observer = new ResizeObserver(onResize);
    observer.observe(element);
    const stopWatching = watchVisibleArea(onOtherView);
    const unsubscribe = canvas.subscribe((state, before) => {
      if (state.viewport !== before.viewport) settle();
      else if (state.nodes !== before.nodes) follow();
    });
    return () => {
      clearTimeout(hold);
      element.removeEventListener('pointerenter', onPoint);
      element.removeEventListener('pointerdown', onPoint);
      element.removeEventListener('pointerleave', onLeave);
      element.removeEventListener('input', onWrite);
      observer.disconnect();
      stopWatching();
      unsubscribe();
    };
  }, [control, owner, scale, place]);
}
