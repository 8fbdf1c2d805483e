/*
 * Recognises a double click from two pointerup events, for mouse and touch alike, and opens the
 * card's media. The first click is remembered until the next one, which either completes the pair
 * or starts a new one.
 */
import { viewMedia } from './actions/view-media.ts';

const LONGEST_PAUSE_MS = 320;
const LONGEST_WAY = 24;
const ANSWERS_ITSELF = 'button, a, input, textarea, select, [role="button"], [role="slider"]';

/** Opens a picture or a clip in the media viewer on a double click or double tap. */
export function viewOnDoubleClick(surface: HTMLElement) {
  let first: PointerEvent | undefined;
  const onPointerUp = (event: PointerEvent) => {
    const before = first;
    // Forgotten at once, so a click on a button in between breaks the pair, and a third click
    // starts afresh.
    first = undefined;
    const target = event.target as Element;
    const body = target.closest('[data-card-body]');
    if (event.button !== 0 || !body || target.closest(ANSWERS_ITSELF)) return;
    // Without a click before, the first comparison fails. A way of 10 and 20 pixels is about 22.4
    // and counts; 20 and 20 is about 28.3 and doesn't.
    const isSecond =
      before?.pointerType === event.pointerType &&
      event.timeStamp - before.timeStamp <= LONGEST_PAUSE_MS &&
      Math.hypot(event.clientX - before.clientX, event.clientY - before.clientY) <= LONGEST_WAY;
    if (!isSecond) {
      first = event;
      return;
    }
    const nodeId = body.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
    if (!nodeId) return;
    viewMedia.run({ nodeIds: [nodeId] });
  };
  // In the capture phase, the surface gets the event before the elements inside it, even if one of
  // those stops it.
  surface.addEventListener('pointerup', onPointerUp, { capture: true });
  return () => surface.removeEventListener('pointerup', onPointerUp, { capture: true });
}
