import type { Editor } from '../editor-context.tsx';
import { isValidSize, type Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import type { EditorView } from '../view-state.ts';

type ClientPoint = Pick<MouseEvent, 'clientX' | 'clientY'>;

/** Functions that measure lengths as a share of the picture's longer side, equally in all directions. */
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

/** Converts pixels of the screen into a share of the picture's longer side, at the current zoom. */
export const fromScreenPixels = (pixels: number, { displaySize, viewScale }: EditorView) =>
  pixels / Math.max(displaySize.width, displaySize.height, 1) / viewScale;

/**
 * Converts pixels of the screen into a share of the picture's longer side, as if the zoom were 100 %.
 */
export const fromFullViewPixels = (pixels: number, view: EditorView) =>
  (fromScreenPixels(pixels, view) * view.zoomPercent) / 100;

/** Converts a distance on the screen into shares of the picture's width and height. */
export function screenToPictureDistance(
  { displaySize, viewScale, angle, mirror }: EditorView,
  way: Point,
) {
  const { x, y } = turnPoint(way, -angle);
  return {
    x: (x * mirror.x) / viewScale / displaySize.width,
    y: (y * mirror.y) / viewScale / displaySize.height,
  };
}

/** The pointer's place on the picture, also when it is outside of it. */
export function picturePointAt(
  { view }: Editor,
  { clientX, clientY }: ClientPoint,
): Point | undefined {
  const { displaySize, previewCanvas } = view.getState();
  const box = previewCanvas?.getBoundingClientRect();
  if (!box || !isValidSize(displaySize)) return undefined;
  // However a picture is turned, its middle is the middle of its bounding box.
  const fromMiddle = { x: clientX - box.x - box.width / 2, y: clientY - box.y - box.height / 2 };
  const { x, y } = screenToPictureDistance(view.getState(), fromMiddle);
  return { x: x + 0.5, y: y + 0.5 };
}

/** The point of the picture at a place that is measured from the middle of the window. */
export function fromMiddle(view: EditorView, { x, y }: Point): Point {
  const { frameOffset } = view;
  const way = screenToPictureDistance(view, { x: x - frameOffset.x, y: y - frameOffset.y });
  return { x: way.x + 0.5, y: way.y + 0.5 };
}

const isOnPicture = ({ x, y }: Point) => Math.min(x, y) >= -0.0001 && Math.max(x, y) <= 1.0001;

export function imagePointFromPointer(editor: Editor, event: ClientPoint) {
  const point = picturePointAt(editor, event);
  return point && isOnPicture(point) ? point : undefined;
}

/** The place of a point of the picture on the screen, measured from the middle of the window. */
export function pictureToScreen(view: EditorView, { x, y }: Point): Point {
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
