import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import { setViewport } from '../surface/surface-element.ts';

const DURATION = 320;
const ease = (t: number) => 1 - (1 - t) ** 4;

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

/** Moves the view so that the eye can follow. A hand on the canvas takes over at once. */
export function flyTo(target: Viewport) {
  if (wantsLessMotion()) return setViewport(target);
  const from = canvas.getState().viewport;
  const start = performance.now();
  let current = from;
  const step = (now: number) => {
    if (canvas.getState().viewport !== current) return;
    const t = Math.min(1, Math.max(0, (now - start) / DURATION));
    current = t === 1 ? target : viewBetween(from, target, ease(t));
    setViewport(current);
    if (t < 1) requestAnimationFrame(step);
  };
  requestAnimationFrame(step);
}
