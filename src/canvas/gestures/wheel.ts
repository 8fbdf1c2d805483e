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
  else if (scrollsByItself(event.target as Element)) return;
  const anchor = { x: window.innerWidth / 2, y: window.innerHeight / 2 };
  steps.push(
    zooms
      ? { kind: 'zoom', delta: event.deltaY, anchor }
      : { kind: 'pan', dx: event.deltaX, dy: event.deltaY },
  );
  apply.ask();
}

/** An open menu, or a text that is longer than its field. */
function scrollsByItself(target: Element) {
  const field = target.closest('textarea');
  return (
    target.closest(':popover-open') !== null ||
    (field !== null && field.scrollHeight > field.clientHeight)
  );
}
