import { type CanvasPoint, type ScreenPoint, toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { screenPointOf, surfaceSize } from '../surface/surface-element.ts';

let pointer: ScreenPoint | undefined;

/** Remembers where on the canvas the pointer was last, for the next paste. */
export function followPasteTarget(element: HTMLElement) {
  const onMove = (event: MouseEvent) => {
    pointer = screenPointOf(event);
  };
  element.addEventListener('pointermove', onMove, { passive: true });
  element.addEventListener('dragover', onMove, { passive: true });
  return () => {
    element.removeEventListener('pointermove', onMove);
    element.removeEventListener('dragover', onMove);
    pointer = undefined;
  };
}

/** The pointer's last place on the canvas, or else the middle of the view. */
export function pastePoint(): CanvasPoint {
  const { width, height } = surfaceSize();
  const isInside =
    pointer && pointer.x >= 0 && pointer.y >= 0 && pointer.x <= width && pointer.y <= height;
  const point = isInside ? (pointer as ScreenPoint) : { x: width / 2, y: height / 2 };
  return toCanvas(point, canvas.getState().viewport);
}
