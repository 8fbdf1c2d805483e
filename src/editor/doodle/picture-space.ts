import { clamp } from '../../../shared/clamp.ts';
import type { Editor } from '../editor-context.tsx';
import { isValidSize, type Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import type { EditorView } from '../view-state.ts';

type ClientPoint = Pick<MouseEvent, 'clientX' | 'clientY'>;

/** Lengths on a picture are measured in parts of its longer side, whichever way they lie. */
export function longSideUnits({ width, height }: Size) {
  const longerSide = Math.max(width, height, 1);
  const across = width / longerSide;
  const down = height / longerSide;
  return {
    across,
    down,
    distance: (a: Point, b: Point) => Math.hypot((a.x - b.x) * across, (a.y - b.y) * down),
    scaled: ({ x, y }: Point): Point => ({ x: x * across, y: y * down }),
  };
}

export function turnPoint({ x, y }: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return { x: x * cos - y * sin, y: x * sin + y * cos };
}

/** Pixels of the screen as they are now, in parts of the picture's longer side. */
export const fromScreenPixels = (pixels: number, { displaySize, viewScale }: EditorView) =>
  pixels / Math.max(displaySize.width, displaySize.height, 1) / viewScale;

/** The same with a picture that isn't enlarged, though a part of it may fill the window. */
export const fromFullViewPixels = (pixels: number, view: EditorView) =>
  (fromScreenPixels(pixels, view) * view.zoomPercent) / 100;

/** A way on the screen as parts of the picture's own width and height. */
export function wayOnPicture({ displaySize, viewScale, angle, mirror }: EditorView, way: Point) {
  const { x, y } = turnPoint(way, -angle);
  return {
    x: (x * mirror.x) / viewScale / displaySize.width,
    y: (y * mirror.y) / viewScale / displaySize.height,
  };
}

/** Where on the picture the pointer is, be it beside it. */
export function pictureAt({ view }: Editor, { clientX, clientY }: ClientPoint): Point | undefined {
  const { displaySize, previewCanvas } = view.getState();
  const box = previewCanvas?.getBoundingClientRect();
  if (!box || !isValidSize(displaySize)) return undefined;
  // However a picture is turned, its middle is that of the room it takes.
  const fromMiddle = { x: clientX - box.x - box.width / 2, y: clientY - box.y - box.height / 2 };
  const { x, y } = wayOnPicture(view.getState(), fromMiddle);
  return { x: x + 0.5, y: y + 0.5 };
}

/** Where on the picture a place is that is measured from the middle of the window. */
export function fromMiddle(view: EditorView, { x, y }: Point): Point {
  const { frameOffset } = view;
  const way = wayOnPicture(view, { x: x - frameOffset.x, y: y - frameOffset.y });
  return { x: way.x + 0.5, y: way.y + 0.5 };
}

/** The same place, or the nearest where the picture is seen; a margin of it can be left out. */
export function inSight({ zoomLayout }: EditorView, { x, y }: Point, margin = 0): Point {
  const within = (place: number, length: number) => {
    const most = Math.max(0, length / 2 - margin);
    return clamp(place, -most, most);
  };
  return { x: within(x, zoomLayout.contentWidth), y: within(y, zoomLayout.contentHeight) };
}

const isOnPicture = ({ x, y }: Point) => Math.min(x, y) >= -0.0001 && Math.max(x, y) <= 1.0001;

export function imagePointFromPointer(editor: Editor, event: ClientPoint) {
  const point = pictureAt(editor, event);
  return point && isOnPicture(point) ? point : undefined;
}

/** From the middle of the window to a place on the picture. */
export function toScreen(view: EditorView, { x, y }: Point): Point {
  const { displaySize, viewScale, angle, mirror, frameOffset } = view;
  const away = turnPoint(
    {
      x: (x - 0.5) * displaySize.width * viewScale * mirror.x,
      y: (y - 0.5) * displaySize.height * viewScale * mirror.y,
    },
    angle,
  );
  return { x: away.x + frameOffset.x, y: away.y + frameOffset.y };
}
