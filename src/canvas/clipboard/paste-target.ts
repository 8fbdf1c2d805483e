import { isTextEntryTarget } from '../../ui/key-target.ts';
import { type CanvasPoint, type ScreenPoint, toCanvas } from '../model/points.ts';
import { canvas } from '../store.ts';
import { screenPointOf, surfaceSize } from '../surface/surface-element.ts';

let surface: HTMLElement | undefined;
let pointer: ScreenPoint | undefined;
/** Whoever was last busy in a panel means that panel. */
let isCanvasMeant = true;

/** Notes where on the canvas the pointer is, and whether it is the canvas that one works on. */
export function followPasteTarget(element: HTMLElement) {
  surface = element;
  const onMove = (event: MouseEvent) => {
    pointer = screenPointOf(event);
  };
  const onUse = ({ target, type }: Event) => {
    const isInside = element.contains(target as Node);
    // A menu that closes gives the focus back to the page, which is no panel.
    if (type === 'focusin' && !isInside && target === document.body) return;
    isCanvasMeant = isInside;
  };
  const uses = ['pointerdown', 'focusin'] as const;
  element.addEventListener('pointermove', onMove, { passive: true });
  element.addEventListener('dragover', onMove, { passive: true });
  for (const use of uses) window.addEventListener(use, onUse, { capture: true });
  return () => {
    element.removeEventListener('pointermove', onMove);
    element.removeEventListener('dragover', onMove);
    for (const use of uses) window.removeEventListener(use, onUse, { capture: true });
    surface = undefined;
    pointer = undefined;
  };
}

/** Whether what is pasted now is meant for the canvas. */
export function canHandleCanvasPaste() {
  const focused = document.activeElement;
  const isFree = !focused || focused === document.body || surface?.contains(focused);
  return isCanvasMeant && Boolean(isFree) && !isTextEntryTarget(focused);
}

/** Under the pointer, or in the middle of the window. */
export function pastePoint(): CanvasPoint {
  const { width, height } = surfaceSize();
  const isInside =
    pointer && pointer.x >= 0 && pointer.y >= 0 && pointer.x <= width && pointer.y <= height;
  const point = isInside ? (pointer as ScreenPoint) : { x: width / 2, y: height / 2 };
  return toCanvas(point, canvas.getState().viewport);
}
