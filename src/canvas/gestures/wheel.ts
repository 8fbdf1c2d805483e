import { applyWheelStep, type WheelStep } from '../model/viewport.ts';
import { pushViewport } from '../surface/surface-element.ts';
import { onFrame } from './on-frame.ts';

const steps: WheelStep[] = [];
const apply = onFrame(() => {
  pushViewport((viewport) => steps.splice(0).reduce(applyWheelStep, viewport));
});

/** The wheel moves the view; with Ctrl or Meta, which is also how a trackpad pinches, it zooms. */
export function handleWheel(event: WheelEvent) {
  const zooms = event.ctrlKey || event.metaKey;
  if (zooms) event.preventDefault();
  const anchor = { x: window.innerWidth / 2, y: window.innerHeight / 2 };
  steps.push(
    zooms
      ? { kind: 'zoom', delta: event.deltaY, anchor }
      : { kind: 'pan', dx: event.deltaX, dy: event.deltaY },
  );
  apply.ask();
}
