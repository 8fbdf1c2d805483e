/*
 * Follows a press on one of a node's inputs and publishes the drag in the gesture store, so that
 * other code can draw it. The document changes only at the end, through one swap.
 */
import type { ScreenPoint } from '../../document/places/points.ts';
import { swapInputs } from '../actions/swap-inputs.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { followPointer } from '../surface/follow-pointer.ts';
import { elementAt } from '../surface/surface-element.ts';

/** Drags an input of a node onto another one; the two exchange their places. */
export function startReordering(
  event: PointerEvent,
  nodeId: string,
  inputId: string,
  inputIds: readonly string[],
) {
  // Only the main button drags, and a single input has nothing to change places with.
  if (event.button !== 0 || inputIds.length < 2) return;
  let targetId = inputId;
  const show = () => useGestures.setState({ inputDrag: { nodeId, inputId, targetId } });
  const inputUnder = (point: ScreenPoint) =>
    elementAt(point)?.closest<HTMLElement>('[data-input-id]')?.dataset.inputId;

  followPointer(event, {
    move(point) {
      const under = inputUnder(point);
      // Inputs of other nodes and empty space don't count: the target falls back to the dragged
      // input itself.
      targetId = under && inputIds.includes(under) ? under : inputId;
      show();
    },
    end(_point, cancelled) {
      // The drag is cleared even when cancelled, or it would stay on show.
      useGestures.setState({ inputDrag: undefined });
      if (!cancelled) swapInputs(nodeId, inputId, targetId);
    },
  });
}
