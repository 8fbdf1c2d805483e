/*
 * Turns a press on the drawing layer into the gesture of the current tool. The press is first
 * checked and an open text committed; then either a new text is opened or a pointer gesture
 * starts, whose handlers are picked once from the tool and from what lies under the pointer.
 * Strokes are shown through the edit gesture and so become an undo step, while the lasso and the
 * selection live in the state of the drawing tools. Places are shares of the picture, and sizes
 * set in screen pixels are converted at the current zoom.
 */
import type { PointerEvent as ReactPointerEvent } from 'react';
import type { Editor } from '../editor-context.tsx';
import type { DoodleStroke, PenPoint } from '../model/doodles.ts';
import type { EditGesture } from '../model/edit-session.ts';
import type { Point } from '../view-layout.ts';
import { type DoodleGesture, startPointerGesture } from './doodle-gesture.ts';
import { doodlesOf, isErasingPixels, isText, objectsOf } from './doodle-state.ts';
import { erasePoints, eraseStrokes } from './erasers.ts';
import { selectStrokesInLasso, strokeHitsPoint } from './hit-tests.ts';
import { moveSelection } from './move-selection.ts';
import { samplePenPoint } from './pen.ts';
import { fromScreenPixels, imagePointFromPointer } from './picture-space.ts';
import { hitTestTextObject } from './selection.ts';
import { commitOpenTextEditor, openTextEditor } from './text-edits.ts';

/** Starts what the chosen tool does at the pressed place: drawing, erasing, selecting or writing. */
export function handleDoodlePointerDown(editor: Editor, event: ReactPointerEvent) {
  const start = imagePointFromPointer(editor, event.nativeEvent);
  // Other buttons and presses without a place on the picture pass through untouched.
  if (event.button !== 0 || !start) return;
  event.preventDefault();
  event.stopPropagation();
  // The person uses the pointer now, so no focus ring is shown.
  (event.currentTarget as HTMLElement).focus({ preventScroll: true, focusVisible: false });
  // Comes before the state is read, so that the tool and the hit tests below work with what this
  // leaves behind.
  commitOpenTextEditor(editor);

  const { tool } = doodlesOf(editor).getState();
  const isErasing = isErasingPixels(editor);
  // The drawing tool keeps its value while the background eraser is in use, so the eraser has to
  // be ruled out first. A press on an existing text goes on to the gesture, which selects and
  // moves it.
  if (!isErasing && tool === 'text' && !topTextObjectAt(editor, start)) {
    return openTextEditor(editor, start);
  }
  startPointerGesture(editor, event, { isNewPicture: true }, (gesture) =>
    beginDrawing(editor, gesture, event.nativeEvent, start),
  );
}

function beginDrawing(
  editor: Editor,
  gesture: EditGesture,
  event: PointerEvent,
  start: Point,
): DoodleGesture {
  const { tool, selectedIds } = doodlesOf(editor).getState();
  if (isErasingPixels(editor) || tool === 'ink' || tool === 'smooth') {
    return drawStroke(editor, gesture, event);
  }
  if (tool === 'point-eraser') return erasePoints(editor, gesture, start);
  if (tool === 'vector-eraser') return eraseStrokes(editor, gesture, start);
  const text = topTextObjectAt(editor, start);
  if (text) {
    // Uses the selection from before this press. The first press on a text only selects and moves
    // it; a press on a text that was already selected also hands it over for opening.
    const textToOpen = selectedIds.includes(text.id) ? text : undefined;
    doodlesOf(editor).setState({ selectedIds: [text.id] });
    return moveSelection(editor, gesture, start, textToOpen);
  }
  return isOnSelectedStroke(editor, start)
    ? moveSelection(editor, gesture, start)
    : drawLasso(editor, start);
}

/**
 * Later objects are drawn over earlier ones, so the last hit is the one on top.
 */
function topTextObjectAt(editor: Editor, point: Point) {
  const { displaySize } = editor.view.getState();
  return objectsOf(editor)
    .filter(isText)
    .findLast((text) => hitTestTextObject(text, point, displaySize));
}

const toleranceOf = (editor: Editor) =>
  fromScreenPixels(
    doodlesOf(editor).getState().settings.selectionTolerance,
    editor.view.getState(),
  );

/**
 * Looks at strokes only, as a text under the pointer has been dealt with before.
 */
function isOnSelectedStroke(editor: Editor, point: Point) {
  const { selectedIds } = doodlesOf(editor).getState();
  const { displaySize } = editor.view.getState();
  return objectsOf(editor).some(
    (object) =>
      object.kind === 'stroke' &&
      selectedIds.includes(object.id) &&
      strokeHitsPoint(object, point, toleranceOf(editor), displaySize),
  );
}

function drawStroke(
  editor: Editor,
  { before, show }: EditGesture,
  event: PointerEvent,
): DoodleGesture {
  const { displaySize } = editor.view.getState();
  // Chosen once at the press, so the whole stroke goes into one list.
  const list = isErasingPixels(editor) ? 'pixelEraseStrokes' : 'doodleObjects';
  const stroke = newStroke(editor);
  const { size, velocityResponse } = stroke;
  let points: readonly PenPoint[] = [];
  const draw = (events: readonly PointerEvent[]) => {
    // A new array each time, since the last one already belongs to a shown stroke. The points in
    // it stay the same objects, by which drawStrokeGrowth recognises a stroke that has only grown.
    const drawn = [...points];
    for (const event of events) {
      const point = imagePointFromPointer(editor, event);
      if (!point) continue;
      const sample = { ...point, time: event.timeStamp, pressure: event.pressure };
      // Each sample is measured against the point before it, also within one batch of events. The
      // first has none.
      drawn.push(samplePenPoint(sample, drawn.at(-1), size, velocityResponse, displaySize));
    }
    points = drawn;
    // Starts from the state before the gesture each time; adding to the shown state would pile up
    // copies of the stroke.
    show({ ...before, [list]: [...before[list], { ...stroke, points }] });
  };
  // The press itself is the first point, so a click leaves a dot.
  draw([event]);
  return { follow: draw };
}

function newStroke(editor: Editor): DoodleStroke {
  const { tool, settings, color, pixelEraser } = doodlesOf(editor).getState();
  const isErasing = isErasingPixels(editor);
  const isInk = tool === 'ink' && !isErasing;
  const thickness = isInk ? settings.inkSize : settings.smoothSize;
  // The stroke keeps its own values, so later changes of the settings leave it alone. When
  // erasing, only the opacity of the colour counts, because the stroke is used to cut away what is
  // under it.
  return {
    id: crypto.randomUUID(),
    kind: 'stroke',
    brush: isInk ? 'ink' : 'smooth',
    color: isErasing ? '#000000' : color,
    // The line is as thick on the screen as the setting says, at any zoom.
    size: fromScreenPixels(isErasing ? pixelEraser.size : thickness, editor.view.getState()),
    smoothing: isInk ? 0 : settings.smoothing,
    velocityResponse: isInk ? settings.velocityResponse : 0,
    points: [],
  };
}

function drawLasso(editor: Editor, start: Point): DoodleGesture {
  const doodles = doodlesOf(editor);
  doodles.setState({ lasso: [start] });
  return {
    follow(events) {
      // Positions without a place on the picture are dropped.
      const points = events.flatMap((event) => imagePointFromPointer(editor, event) ?? []);
      doodles.setState(({ lasso }) => ({ lasso: [...lasso, ...points] }));
    },
    finish() {
      const strokes = objectsOf(editor).filter((object) => object.kind === 'stroke');
      const { displaySize } = editor.view.getState();
      const { lasso } = doodles.getState();
      // Replaces the selection, so a lasso that catches nothing clears it. Texts are never caught.
      const selectedIds = selectStrokesInLasso(strokes, lasso, toleranceOf(editor), displaySize);
      doodles.setState({ selectedIds });
    },
    // Runs after finish, which still needs the points. After a cancelled gesture it runs alone,
    // and the earlier selection stays.
    clear: () => doodles.setState({ lasso: [] }),
  };
}
