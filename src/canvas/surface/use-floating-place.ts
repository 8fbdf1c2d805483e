import { type RefObject, useLayoutEffect } from 'react';
import { type Box, type ScreenPoint, toScreen } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';
import { canvas } from '../../document/store.ts';
import { visibleArea, watchVisibleArea } from './surface-element.ts';

/** A control that lies in something on the canvas, and still keeps its size and stays in view. */
export interface FloatingControl {
  /** What it lies in, which moves and grows with the canvas. */
  owner(): Box | undefined;
  /** How much larger than its owner it is drawn. */
  scale(zoom: number): number;
  /** Where it goes; everything as it is on the screen. */
  place(owner: Box, control: Size, visible: Box, zoom: number): ScreenPoint;
}

/** Long enough for the hand to be done with a button. */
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

    /** A button that was pressed stays under the pointer at first, though it or its owner changes its shape. */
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
    /** Who writes presses nothing: the control grows with the words. */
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
