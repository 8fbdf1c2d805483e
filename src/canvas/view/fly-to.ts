import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import { setViewport } from '../surface/surface-element.ts';

const DURATION = 320;
const ease = (t: number) => 1 - (1 - t) ** 4;

/** Of the last flight: where it leads, and what it has shown so far. */
let flight: { to: Viewport; now: Viewport } | undefined;

/** The view as it will be when it has arrived. */
export function viewAhead() {
  const { viewport } = canvas.getState();
  return flight?.now === viewport ? flight.to : viewport;
}

/** The view on its way: one point of the canvas stays where it is while the rest closes in on it. */
function viewBetween(from: Viewport, to: Viewport, t: number): Viewport {
  const zoom = from.zoom * (to.zoom / from.zoom) ** t;
  const share = to.zoom === from.zoom ? t : (zoom - from.zoom) / (to.zoom - from.zoom);
  return {
    x: from.x + (to.x - from.x) * share,
    y: from.y + (to.y - from.y) * share,
    zoom,
  };
}

/** Moves the view so that the eye can follow. A hand on the canvas or another flight takes over at once. */
export function flyTo(target: Viewport) {
  if (wantsLessMotion()) return setViewport(target);
  const from = canvas.getState().viewport;
  const start = performance.now();
  const own = { to: target, now: from };
  flight = own;
  const step = (now: number) => {
    if (flight !== own || canvas.getState().viewport !== own.now) return;
    const t = Math.min(1, Math.max(0, (now - start) / DURATION));
    own.now = t === 1 ? target : viewBetween(from, target, ease(t));
    setViewport(own.now);
    if (t < 1) requestAnimationFrame(step);
  };
  requestAnimationFrame(step);
}
