import { clamp } from '../../../shared/clamp.ts';
import type { Editor } from '../editor-context.tsx';
import type { EditSnapshot } from '../model/snapshot.ts';
import type { Point } from '../view-layout.ts';
import { doodlesOf } from './doodle-state.ts';
import { placesIn, roomFor, selectionFrameOf, transformDoodleSelection } from './selection.ts';

const MIN_SELECTION_SCALE = 0.15;

/** Functions that resize and turn the selection, always starting from how it was before the drag. */
export function createSelectionChanges(editor: Editor, before: EditSnapshot) {
  const { displaySize } = editor.view.getState();
  const { selectedIds } = doodlesOf(editor).getState();
  const { doodleObjects } = before;
  const frame = selectionFrameOf(doodleObjects, selectedIds, displaySize);
  if (!frame) return undefined;
  const { rotation: lie } = frame;
  const { middle, onPicture, inFrame } = placesIn(frame, displaySize);

  const change = (transform: Parameters<typeof transformDoodleSelection>[2]): EditSnapshot => ({
    ...before,
    doodleObjects: transformDoodleSelection(doodleObjects, selectedIds, transform, displaySize),
  });

  const origin = onPicture({ x: 0, y: 0 });
  /** How far this corner can be scaled away from the fixed corner before it leaves the picture. */
  function mostTo(corner: Point) {
    const { x, y } = onPicture(corner);
    const room = Math.min(roomFor(x - origin.x, origin.x), roomFor(y - origin.y, origin.y));
    // A corner that is already outside the picture may stay there.
    return Math.max(1, room);
  }

  /** Scales around the upper left corner, but not beyond the picture's edges. */
  function scale(across: number, down: number, isFree = false) {
    const most = { across: mostTo({ x: 1, y: 0 }), down: mostTo({ x: 0, y: 1 }) };
    const within = (wanted: number, most: number) => clamp(wanted, MIN_SELECTION_SCALE, most);
    const even = within(Math.max(across, down), mostTo({ x: 1, y: 1 }));
    return change({
      origin,
      lie,
      scaleX: isFree ? within(across, most.across) : even,
      scaleY: isFree ? within(down, most.down) : even,
    });
  }

  const turn = (rotation: number) => change({ origin: middle, rotation });

  const angleOf = ({ x, y }: Point) =>
    (Math.atan2((y - middle.y) * displaySize.height, (x - middle.x) * displaySize.width) * 180) /
    Math.PI;

  return {
    scale,
    turn,
    /** Resizes the selection so that its lower right corner comes to this point. */
    resizeTo(to: Point, isFree: boolean) {
      const { x, y } = inFrame(to);
      return scale(x, y, isFree);
    },
    turnTo: (from: Point, to: Point) => turn(angleOf(to) - angleOf(from)),
  };
}
