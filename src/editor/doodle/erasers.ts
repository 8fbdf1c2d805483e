/*
 * Turns pointer movement into erasing, either by cutting strokes where the eraser passes or by
 * collecting whole strokes to delete at the end. Both ways go through `sweep`, which fills the
 * gaps between pointer events. The point eraser keeps its result in local variables and shows it
 * after each batch of events. The stroke eraser keeps its marks and trail in the doodle state, so
 * `finish` must run before `clear`, which empties them.
 */
import type { Editor } from '../editor-context.tsx';
import type { DoodleObject } from '../model/doodles.ts';
import type { EditGesture } from '../model/edit-session.ts';
import type { Point } from '../view-layout.ts';
import type { DoodleGesture } from './doodle-gesture.ts';
import { doodlesOf, objectsOf } from './doodle-state.ts';
import { strokeHitsPoint } from './hit-tests.ts';
import { fromScreenPixels, imagePointFromPointer, longSideUnits } from './picture-space.ts';
import { splitStrokesAtPoint } from './split-strokes.ts';

const LONGEST_TRAIL = 32;
const RESTS_AFTER_MS = 40;

/** Calls `eraseAt` for points on the eraser's way, close enough together to leave no gaps. */
function sweep(editor: Editor, start: Point, diameter: number, eraseAt: (point: Point) => void) {
  let last = start;
  eraseAt(start);
  return (events: readonly PointerEvent[]) => {
    for (const event of events) {
      const point = imagePointFromPointer(editor, event);
      // `last` stays as it was, so the next usable event is joined to the last known point.
      if (!point) continue;
      // A diameter of 20 gives steps of 5.6 screen pixels; small erasers never go below 2.
      const spacing = fromScreenPixels(Math.max(2, 0.28 * diameter), editor.view.getState());
      for (const place of interpolateErasePath(editor, last, point, spacing)) eraseAt(place);
      last = point;
    }
  };
}

/** Evenly spaced points between two points, with the second one but without the first. */
function interpolateErasePath({ view }: Editor, from: Point, to: Point, spacing: number) {
  const { distance } = longSideUnits(view.getState().displaySize);
  // Rounding up keeps the gaps within `spacing`: a distance of 10 with spacing 4 gives 3 steps.
  // The minimum of 1 means that an event without movement still erases once.
  const steps = Math.max(1, Math.ceil(distance(from, to) / spacing));
  return Array.from({ length: steps }, (_, index): Point => {
    const part = (index + 1) / steps;
    return { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part };
  });
}

/** The point eraser: it removes the part of each stroke that it passes over. */
export function erasePoints(editor: Editor, { before, show }: EditGesture, start: Point) {
  const { pointEraserSize } = doodlesOf(editor).getState().settings;
  let left = objectsOf(editor);
  let shown = left;
  /** Shows all that was erased since the last frame at once. */
  const showLeft = () => {
    if (left !== shown) show({ ...before, doodleObjects: left });
    shown = left;
  };
  const sweepTo = sweep(editor, start, pointEraserSize, (point) => {
    const view = editor.view.getState();
    const radius = fromScreenPixels(pointEraserSize / 2, view);
    const split = left.flatMap((object): readonly DoodleObject[] =>
      object.kind === 'stroke'
        ? splitStrokesAtPoint([object], point, radius, view.displaySize)
        : [object],
    );
    // Compared by identity, since a trimmed stroke can leave the count the same. Without a change
    // `left` keeps its reference, and `showLeft` has nothing to show.
    const isChanged = split.length !== left.length || split.some((one, at) => one !== left[at]);
    if (isChanged) left = split;
  });
  // `sweep` has already erased at the start, so a press without movement shows its result too.
  showLeft();
  return {
    follow(events: readonly PointerEvent[]) {
      sweepTo(events);
      showLeft();
    },
  };
}

/** The vector eraser: it marks each stroke that it touches and deletes them all when it is lifted. */
export function eraseStrokes(
  editor: Editor,
  { before, show }: EditGesture,
  start: Point,
): DoodleGesture {
  const doodles = doodlesOf(editor);
  const { vectorEraserSize } = doodles.getState().settings;
  let movedAt = performance.now();

  function markVectorEraseHits(point: Point) {
    const view = editor.view.getState();
    const radius = fromScreenPixels(vectorEraserSize / 2, view);
    // Read again for each point, so that a stroke marked a moment ago isn't added twice.
    const { pendingEraseIds } = doodles.getState();
    const hits = objectsOf(editor).filter(
      (object) =>
        object.kind === 'stroke' &&
        !pendingEraseIds.includes(object.id) &&
        strokeHitsPoint(object, point, radius, view.displaySize),
    );
    if (hits.length === 0) return;
    doodles.setState({ pendingEraseIds: [...pendingEraseIds, ...hits.map(({ id }) => id)] });
  }

  const follow = sweep(editor, start, vectorEraserSize, (point) => {
    markVectorEraseHits(point);
    doodles.setState(({ eraserTrail }) => ({
      eraserTrail: [...eraserTrail, point].slice(-LONGEST_TRAIL),
    }));
  });

  let frame = requestAnimationFrame(function shorten(now) {
    const idle = now - movedAt;
    const { eraserTrail } = doodles.getState();
    if (idle > RESTS_AFTER_MS && eraserTrail.length > 1) {
      // The longer the rest, the faster the trail shrinks: after 100 ms the share is 0.11, so 32
      // points lose 4. From 400 ms on it stays at 0.26.
      const share = 0.06 + Math.min(0.2, idle / 2000);
      const dropped = Math.min(eraserTrail.length - 1, Math.ceil(eraserTrail.length * share));
      doodles.setState({ eraserTrail: eraserTrail.slice(dropped) });
    }
    // The loop goes on until `clear` cancels it, so `frame` must hold the latest request.
    frame = requestAnimationFrame(shorten);
  });

  return {
    follow(events) {
      movedAt = performance.now();
      follow(events);
    },
    finish() {
      const { pendingEraseIds } = doodles.getState();
      // Without marks nothing is shown, and the objects stay untouched.
      if (pendingEraseIds.length === 0) return;
      const left = objectsOf(editor).filter(({ id }) => !pendingEraseIds.includes(id));
      show({ ...before, doodleObjects: left });
    },
    clear() {
      cancelAnimationFrame(frame);
      doodles.setState({ pendingEraseIds: [], eraserTrail: [] });
    },
  };
}
