import { applyWheelStep, type WheelStep } from '../../document/places/viewport.ts';
import { onFrame } from '../surface/on-frame.ts';
import { setViewportWithResistance } from '../surface/surface-element.ts';

const steps: WheelStep[] = [];
const apply = onFrame(() => {
  setViewportWithResistance((viewport) => steps.splice(0).reduce(applyWheelStep, viewport));
});

/**
 * The wheel moves the view. With Ctrl or Meta it zooms; trackpads report a pinch as a wheel with Ctrl.
 */
export function handleWheel(event: WheelEvent) {
  if (isFromTrackpad(event)) hidePointerRing();
  const zooms = event.ctrlKey || event.metaKey;
  if (zooms) event.preventDefault();
  else if (scrollsByItself(event.target as Element)) return;
  const anchor = { x: window.innerWidth / 2, y: window.innerHeight / 2 };
  steps.push(
    zooms
      ? { kind: 'zoom', delta: event.deltaY, anchor }
      : { kind: 'pan', dx: event.deltaX, dy: event.deltaY },
  );
  apply.ask();
}

/**
 * Whether the element scrolls by the wheel itself: an open menu, or a text that is longer than its
 * field.
 */
function scrollsByItself(target: Element) {
  const field = target.closest('textarea');
  return (
    target.closest(':popover-open') !== null ||
    (field !== null && field.scrollHeight > field.clientHeight)
  );
}

const isFromTrackpad = ({ ctrlKey, metaKey, deltaMode, deltaX, deltaY }: WheelEvent) =>
  ctrlKey ||
  metaKey ||
  (deltaMode === WheelEvent.DOM_DELTA_PIXEL &&
    (deltaX !== 0 || !Number.isInteger(deltaY) || Math.abs(deltaY) < 80));

const RING_HIDDEN = 'trackpad-gesture-cursor-hidden';

/**
 * Hides the ring of `MediaHoverCursor` while cards move under a resting pointer, until the pointer
 * moves.
 */
function hidePointerRing() {
  const { classList } = document.documentElement;
  if (classList.contains(RING_HIDDEN)) return;
  classList.add(RING_HIDDEN);
  const listening = new AbortController();
  const show = () => {
    classList.remove(RING_HIDDEN);
    listening.abort();
  };
  for (const event of ['pointermove', 'mousedown']) {
    window.addEventListener(event, show, { passive: true, signal: listening.signal });
  }
}
