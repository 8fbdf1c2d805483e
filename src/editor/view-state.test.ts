/*
 * Drives a real edit session together with the view that listens to it, then checks the frame,
 * zoom and pan in the view's state. No test waits for anything, because a change in the session
 * recalculates the layout before the call returns. Where a point has to hold still, the test works
 * out which part of the picture lies there, moves the view and compares.
 */
import { expect, test } from 'vitest';
import { createEditSession } from './model/edit-session.ts';
import { createCropRegion } from './model/snapshot.ts';
import { type Point, placeRail } from './view-layout.ts';
import { createEditorView, type EditorView } from './view-state.ts';

/**
 * The stage gets its size first, then a picture of 4000 × 2000 is loaded into it. Each call makes
 * a new session and view, so no tool, crop or zoom carries over between tests.
 */
function openView() {
  const session = createEditSession('a.png');
  const view = createEditorView(session);
  view.setStage({ width: 1000, height: 1000 });
  session.handleSourceImageLoad({ width: 4000, height: 2000 });
  return { session, view };
}

/** The part of the picture's frame at a place of the window. Both are measured from their middle. */
const seenAt = ({ x, y }: Point, { frame, frameOffset, frameScale }: EditorView) => [
  (x - frameOffset.x) / frameScale / frame.width,
  (y - frameOffset.y) / frameScale / frame.height,
];

test('a picture fits between the rails, also after a turn', () => {
  const { session, view } = openView();
  expect(view.getState().frame.width).toBeCloseTo(1000 - 2 * 79.76);
  const { snapshot } = session.store.getState();
  session.commitSnapshot({ ...snapshot, rotation: 90 });
  // Turned by 90°, the picture is twice as high as it is wide, so the height sets the limit: 1000
  // - 312 leaves 688, and the width is half of that, 344.
  expect(view.getState().frame.height).toBeCloseTo(1000 - 2 * 156);
  expect(view.getState().frame.width).toBeCloseTo((1000 - 2 * 156) / 2);
  const { stage, zoomLayout } = view.getState();
  expect(placeRail('left', stage, zoomLayout).left).toBeCloseTo(500 - 172 - 10 - 53.76);
});

test('what lies under the pointer stays there while the picture is enlarged', () => {
  const { view } = openView();
  const pointer = { x: 120, y: 0 };
  const [before] = seenAt(pointer, view.getState());
  // 220.04 is rounded to 220 and 999 is held at 300. The pan has to be calculated from the zoom
  // after both steps, or the point would slip.
  for (const zoom of [150, 220.04, 999]) {
    view.setZoom(zoom, pointer);
    expect(seenAt(pointer, view.getState())[0]).toBeCloseTo(before as number);
  }
  expect(view.getState().zoomPercent).toBe(300);
  view.setPan({ x: 9999, y: 9999 });
  // The picture's left edge is at the window's left edge.
  expect(seenAt({ x: -500, y: 0 }, view.getState())[0]).toBeCloseTo(-0.5);
  view.resetView();
  expect(view.getState().pan).toEqual({ x: 0, y: 0 });
});

test('outside the crop tool the only crop fills the view, with its middle in the middle', () => {
  const { session, view } = openView();
  const crop = createCropRegion({ rect: { x: 0.5, y: 0, width: 0.25, height: 0.5 } });
  const { snapshot } = session.store.getState();
  session.commitSnapshot({ ...snapshot, crops: [crop] });
  expect(view.getState().zoomLayout.contentWidth).toBeCloseTo(view.getState().frame.width);
  session.store.setState({ activeTool: 'adjustments' });
  expect(view.getState().zoomLayout.contentHeight).toBeCloseTo(1000 - 2 * 156);
  // The middle of the crop is at 0.5 + 0.25 / 2 = 0.625 across and 0.5 / 2 = 0.25 down. Measured
  // from the picture's middle, that is 0.125 and -0.25.
  expect(seenAt({ x: 0, y: 0 }, view.getState())).toEqual([0.125, -0.25]);
  session.commitSnapshot({ ...snapshot, crops: [crop, createCropRegion()] });
  expect(view.getState().cropPreview).toBeUndefined();
});

test('what is compared stays under the pointer or the fingers, and in the middle without them', () => {
  const { session, view } = openView();
  session.store.setState({ activeTool: 'upscale' });
  view.setStage({ width: 1400, height: 1000 });
  view.change({ zoomPercent: 120 });
  /** In the comparison, each half shows the picture around a middle of its own. */
  const seenIn = (side: -1 | 1, x: number) => {
    const { zoomLayout, pan, zoomPercent } = view.getState();
    return (x - (side * zoomLayout.contentWidth) / 4 - pan.x) / zoomPercent;
  };
  // A step zooms around the exact middle, which belongs to neither half, so the pan stays at zero.
  view.stepZoom(1);
  expect(view.getState().pan).toEqual({ x: 0, y: 0 });
  for (const side of [-1, 1] as const) {
    const x = side * 200;
    const before = seenIn(side, x);
    view.setZoom(view.getState().zoomPercent + 60, { x, y: 0 });
    expect(seenIn(side, x)).toBeCloseTo(before);
  }
  // Two fingers, one on each half.
  const before = seenIn(-1, -20);
  // The zoom stays the same, so only the pan changes, by the 40 between the two points. The
  // starting point picks the half, here the left one, even though the movement ends on the right.
  view.enlarge(view.getState(), view.getState().zoomPercent, { x: -20, y: 0 }, { x: 20, y: 0 });
  expect(seenIn(-1, 20)).toBeCloseTo(before);
});

test('a picture that is being extended is always seen as a whole', () => {
  const { session, view } = openView();
  session.store.setState({ activeTool: 'outpaint' });
  // With this tool, a zoom is dropped before it reaches the layout. A pan does reach it, and the
  // layout has to hold it at zero.
  view.setZoom(200);
  view.setPan({ x: 50, y: 50 });
  expect(view.getState()).toMatchObject({ zoomPercent: 100, pan: { x: 0, y: 0 } });
});
