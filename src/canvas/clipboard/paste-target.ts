import { type CanvasPoint, type ScreenPoint, toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import { screenPointOf, surfaceSize } from '../surface/surface-element.ts';

let pointer: ScreenPoint | undefined;

/** Notes where on the canvas the pointer was last. */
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

/** A text takes what is pasted; whatever else has the focus, such as a pressed button, does not. */
export const canHandleCanvasPaste = () => !isTextEntryTarget(document.activeElement);

/** Under the pointer, or in the middle of the window. */
export function pastePoint(): CanvasPoint {
  const { width, height } = surfaceSize();
  const isInside =
    pointer && pointer.x >= 0 && pointer.y >= 0 && pointer.x <= width && pointer.y <= height;
  const point = isInside ? (pointer as ScreenPoint) : { x: width / 2, y: height / 2 };
  return toCanvas(point, canvas.getState().viewport);
}
