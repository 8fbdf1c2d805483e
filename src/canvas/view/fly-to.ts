import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import { setViewport } from '../surface/surface-element.ts';

const DURATION = 320;
const ease = (t: number) => 1 - (1 - t) ** 4;

/** The last flight: the view that it goes to, and the view that it has reached. */
let flight: { to: Viewport; now: Viewport } | undefined;

/** The view that the running flight will end at, or else the current view. */
export function flightTarget() {
  const { viewport } = canvas.getState();
  return flight?.now === viewport ? flight.to : viewport;
}

/**
 * The view after a share `t` of the flight. One point of the canvas stays in place while the view zooms
 * towards it.
 */
function viewBetween(from: Viewport, to: Viewport, t: number): Viewport {
  const zoom = from.zoom * (to.zoom / from.zoom) ** t;
  const share = to.zoom === from.zoom ? t : (zoom - from.zoom) / (to.zoom - from.zoom);
  return {
    x: from.x + (to.x - from.x) * share,
    y: from.y + (to.y - from.y) * share,
    zoom,
  };
}

/** Moves the view in a short animation. Moving the view by hand or another flight ends it. */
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
