import { clamp } from '../../../shared/clamp.ts';
import type { Editor } from '../editor-context.tsx';
import type { NormalizedRect } from '../model/geometry.ts';
import type { EditSnapshot } from '../model/snapshot.ts';
import type { Point } from '../view-layout.ts';
import { doodlesOf } from './doodle-state.ts';
import { doodleSelectionBounds, transformDoodleSelection } from './selection.ts';

const MIN_SELECTION_SCALE = 0.15;

const middleOf = ({ x, y, width, height }: NormalizedRect) => ({
  x: x + width / 2,
  y: y + height / 2,
});

/** Resizes and turns what was selected, as it was at first. */
export function createSelectionChanges(editor: Editor, before: EditSnapshot) {
  const { displaySize } = editor.view.getState();
  const { selectedIds } = doodlesOf(editor).getState();
  const { doodleObjects } = before;
  const bounds = doodleSelectionBounds(doodleObjects, selectedIds, displaySize);
  if (!bounds) return undefined;
  const middle = middleOf(bounds);

  const change = (transform: Parameters<typeof transformDoodleSelection>[2]): EditSnapshot => ({
    ...before,
    doodleObjects: transformDoodleSelection(doodleObjects, selectedIds, transform, displaySize),
  });

  /** Around its upper left corner, and no further than the picture reaches. */
  function scale(across: number, down: number, isFree = false) {
    const { x, y, width, height } = bounds as NormalizedRect;
    const most = { across: (1 - x) / width, down: (1 - y) / height };
    const within = (wanted: number, most: number) => clamp(wanted, MIN_SELECTION_SCALE, most);
    const even = within(Math.max(across, down), Math.min(most.across, most.down));
    return change({
      origin: { x, y },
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
    /** So that the lower right corner comes to the point. */
    resizeTo: (to: Point, isFree: boolean) =>
      scale((to.x - bounds.x) / bounds.width, (to.y - bounds.y) / bounds.height, isFree),
    turnTo: (from: Point, to: Point) => turn(angleOf(to) - angleOf(from)),
  };
}
