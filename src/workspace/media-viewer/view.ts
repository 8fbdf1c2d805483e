import { clamp } from '../../../shared/clamp.ts';

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

/** The zoom of the picture, and how far it is moved away from the middle. */
export interface View extends Point {
  zoom: number;
}

export const WHOLE: View = { zoom: 1, x: 0, y: 0 };
const LARGEST_ZOOM = 3;
const MOST_WHEEL = 12;
const WHEEL_FACTOR = 0.01;

const clampZoom = (zoom: number) => clamp(zoom, 1, LARGEST_ZOOM);

/** The nearest view in which a picture that is larger than the viewer leaves no gap at an edge. */
export function keepInside({ zoom, x, y }: View, media: Size, viewer: Size): View {
  const larger = clampZoom(zoom);
  const reach = (side: keyof Size) => Math.max(0, (media[side] * larger - viewer[side]) / 2);
  const [most, highest] = [reach('width'), reach('height')];
  return { zoom: larger, x: clamp(x, -most, most), y: clamp(y, -highest, highest) };
}

/** Zooms around `anchor`, which is measured from the viewer's middle. */
export function zoomAbout(view: View, wanted: number, anchor: Point = { x: 0, y: 0 }): View {
  const zoom = clampZoom(wanted);
  const scale = zoom / view.zoom;
  return {
    zoom,
    x: anchor.x - (anchor.x - view.x) * scale,
    y: anchor.y - (anchor.y - view.y) * scale,
  };
}

export const zoomByWheel = (zoom: number, amount: number) =>
  zoom * Math.exp(-clamp(amount, -MOST_WHEEL, MOST_WHEEL) * WHEEL_FACTOR);

interface Pinch {
  distance: number;
  middle: Point;
}

/** The view after two fingers have moved: the picture follows both of them. */
export function pinchView(start: View, before: Pinch, now: Pinch): View {
  const zoom = clampZoom((start.zoom * now.distance) / before.distance);
  const scale = zoom / start.zoom;
  return {
    zoom,
    x: now.middle.x - (before.middle.x - start.x) * scale,
    y: now.middle.y - (before.middle.y - start.y) * scale,
  };
}

export const pinchOf = ([a, b]: readonly Point[]): Pinch | undefined =>
  a &&
  b && {
    distance: Math.max(1, Math.hypot(a.x - b.x, a.y - b.y)),
    middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
  };
