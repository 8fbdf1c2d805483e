/*
 * Checks the calculations for turned and zoomed pictures, the crop rectangles and the edit
 * history. The geometry and crop tests compare plain results with worked numbers. The history
 * tests each create their own session and drive it through commits, gestures, undo and picture
 * loads, then read its store. The order of those calls is what they test, above all whether a
 * picture's size was known when a step was taken.
 */
import { expect, test } from 'vitest';
import {
  applyCropGesture,
  type CropHandle,
  defaultCropRectForAspect,
  FULL_CROP_RECT,
  fitCropRectToAspect,
  reducedAspectString,
} from './crop-rect.ts';
import { createEditSession, type EditGesture } from './edit-session.ts';
import {
  clampPan,
  computeZoomLayout,
  coverScale,
  fitSizeInArea,
  normalizeAngle,
  rotatedBounds,
} from './geometry.ts';
import { createCropRegion, editSnapshotsEqual, patchSnapshotGeometry } from './snapshot.ts';

const size = (width: number, height: number) => ({ width, height });
const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
/**
 * Rounding to four digits lets `toEqual` compare calculated shares without failing on
 * floating-point remainders.
 */
const rounded = (given: object) =>
  Object.fromEntries(
    Object.entries(given).map(([side, value]) => [side, Number(value.toFixed(4))]),
  );

test('a turned picture', () => {
  expect(rounded(rotatedBounds(size(400, 300), 90))).toEqual(size(300, 400));
  expect(rotatedBounds(size(0, 300), 90)).toEqual(size(0, 0));
  expect(coverScale(size(100, 100), size(100, 100), 45)).toBeCloseTo(Math.SQRT2);
  // A picture turned by 90° fills a frame with swapped sides exactly, so it needs no enlargement.
  expect(coverScale(size(400, 300), size(300, 400), 90)).toBeCloseTo(1);
  // Turned, the picture is 300 wide, so the area's width of 150 halves it. The result is the size
  // before turning, not that of the box around it.
  expect(rounded(fitSizeInArea(size(400, 300), size(150, 1000), 90))).toEqual(size(200, 150));
  expect([-90, 360, 450].map(normalizeAngle)).toEqual([270, 0, 90]);
});

test('a picture is moved no further than its edges', () => {
  // At 200% the picture is 1600 × 800, of which 1000 × 600 is visible. Half of the rest can be
  // panned in each direction: 300 and 100.
  const layout = computeZoomLayout(size(800, 400), size(1000, 600), 200);
  expect(clampPan({ x: 900, y: -900 }, layout)).toEqual({ x: 300, y: -100 });
  expect(computeZoomLayout(size(800, 400), size(1000, 600), 900).imageWidth).toBe(2400);
});

// In the square frame, 16:9 gets the width 0.56 and the height 0.56 × 0.5625 = 0.315, which leaves
// 0.3425 above it. "0:1" is no valid ratio and is treated like a free one.
test.each([
  ['16:9', size(1000, 1000), rect(0.22, 0.3425, 0.56, 0.315)],
  ['1:1', size(4000, 3000), rect(0.29, 0.22, 0.42, 0.56)],
  ['original', size(4000, 3000), FULL_CROP_RECT],
  ['free', size(4000, 3000), FULL_CROP_RECT],
  ['0:1', size(4000, 3000), FULL_CROP_RECT],
])('%s begins in the middle', (aspect, frame, expected) => {
  expect(rounded(defaultCropRectForAspect(aspect, frame))).toEqual(expected);
});

test('another shape shows as much, around the same place', () => {
  // The middle stays at 0.5, 0.3 and the area at 0.32, so each side is 0.5657 and x is 0.5 -
  // 0.2828.
  const fitted = fitCropRectToAspect(rect(0.1, 0.1, 0.8, 0.4), '1:1', size(1000, 1000));
  expect(rounded(fitted)).toEqual(rect(0.2172, 0.0172, 0.5657, 0.5657));
  const free = fitCropRectToAspect(rect(0.2, 0.1, 1.4, 0.4), 'free', size(1000, 1000));
  expect(free).toEqual(rect(0, 0.1, 1, 0.4));
  expect(reducedAspectString('original', size(1920, 1080))).toBe('16:9');
});

// With "e" the crop also grows upwards and downwards around its middle, so y goes from 0.25 to
// 0.2. With "nw" and 4:1 the lower right corner stays at 0.75, 0.75 while the crop shrinks to its
// minimum, 0.24 × 0.06.
test.each([
  ['se', 0.1, 0.05, '1:1', rect(0.25, 0.25, 0.6, 0.6)],
  ['e', 0.1, 0, '1:1', rect(0.25, 0.2, 0.6, 0.6)],
  ['se', 9, 9, '1:1', rect(0.25, 0.25, 0.75, 0.75)],
  ['nw', 9, 9, '4:1', rect(0.51, 0.69, 0.24, 0.06)],
  ['w', 9, 0, 'free', rect(0.69, 0.25, 0.06, 0.5)],
  ['move', 9, -9, 'free', rect(0.5, 0, 0.5, 0.5)],
])('dragging %s by %d, %d with %s', (mode, dx, dy, aspect, expected) => {
  const start = rect(0.25, 0.25, 0.5, 0.5);
  const frame = size(1000, 1000);
  expect(rounded(applyCropGesture(start, mode as CropHandle, dx, dy, aspect, frame))).toEqual(
    expected,
  );
});

test('a crop keeps its place and its shape when the picture is turned', () => {
  const { store } = createEditSession('a.png');
  const crop = createCropRegion({ aspect: '2:1', rect: rect(0.5, 0.5, 0.4, 0.4) });
  const { snapshot } = store.getState();
  const natural = size(2000, 1000);
  const turned = patchSnapshotGeometry({ ...snapshot, crops: [crop] }, { rotation: 90 }, natural);
  const [{ rect: after }] = turned.crops as [typeof crop];
  // The frame is now 1000 × 2000, so the shares are turned back into pixels to compare the shape.
  expect((after.width * 1000) / (after.height * 2000)).toBeCloseTo(2);
  // An area of 0.16 at 2:1 is 0.8 wide in this frame, so its middle can't lie beyond 0.6, although
  // it was at 0.7 before.
  expect(after.x + after.width / 2).toBeCloseTo(0.6, 1);
});

test('undo walks back through everything, other pictures included', () => {
  const session = createEditSession('a.png');
  const state = () => session.store.getState();
  session.handleSourceImageLoad(size(400, 300));
  const turn = (rotation: number) => session.commitSnapshot({ ...state().snapshot, rotation });
  // The history keeps 50 steps, so undoing from 60 ends at 10 and the 51st call does nothing.
  for (let i = 1; i <= 60; i += 1) turn(i);
  for (let i = 0; i < 51; i += 1) session.undoEdit();
  expect(state().snapshot.rotation).toBe(10);
  for (let i = 0; i < 60; i += 1) session.redoEdit();
  expect(state().snapshot.rotation).toBe(60);

  // Without a change there is no undo step, and after a change nothing can be redone.
  turn(60);
  // `turn(60)` added no step, so this goes back to 59. The new step to 70 then empties the redo
  // stack.
  session.undoEdit();
  turn(70);
  session.redoEdit();
  expect(state().snapshot.rotation).toBe(70);

  const before = state().snapshot;
  const small = createCropRegion({ rect: rect(0.1, 0.1, 0.2, 0.2) });
  const drag = session.beginGesture();
  drag.show({ ...before, crops: [small, createCropRegion()] });
  drag.end();
  const cropped = state().snapshot;
  // The step is recorded with the old address, size and tools, which the undo below brings back
  // together.
  session.replaceImage('b.png', { ...cropped, rotation: 0 }, 'upscale', cropped);
  session.handleSourceImageLoad(size(800, 600));
  expect(state().usedAiTransforms).toEqual(['upscale']);
  session.undoEdit();
  // The restored step already has its size, so loading the picture again must not adapt the crops
  // a second time.
  session.handleSourceImageLoad(size(400, 300));
  expect(state()).toMatchObject({ imageUrl: 'a.png', usedAiTransforms: [] });
  expect(editSnapshotsEqual(state().snapshot, cropped)).toBe(true);
});

test('a step that was taken before the picture had loaded is taken back on the real picture', () => {
  const session = createEditSession('a.png');
  const { store } = session;
  session.commitSnapshot({ ...store.getState().snapshot, rotation: 90 });
  session.handleSourceImageLoad(size(400, 300));
  // The step was recorded without a size. Undoing it keeps the same picture, which won't load
  // again, so the known size is applied to the restored crops.
  session.undoEdit();
  expect(store.getState()).toMatchObject({
    naturalSize: size(400, 300),
    snapshot: { rotation: 0, crops: [{ rect: FULL_CROP_RECT }] },
  });
});

test('a service may return the very picture that it got, which keeps its size', () => {
  const session = createEditSession('a.png');
  session.handleSourceImageLoad(size(800, 600));
  const { snapshot } = session.store.getState();
  session.replaceImage('a.png', snapshot, 'outpaint', snapshot);
  expect(session.store.getState().naturalSize).toEqual(size(800, 600));
  session.undoEdit();
  expect(session.store.getState().naturalSize).toEqual(size(800, 600));
});

test('several crops keep their shapes when the picture was extended', () => {
  const session = createEditSession('a.png');
  session.handleSourceImageLoad(size(800, 600));
  const { snapshot } = session.store.getState();
  // In 800 × 600 this is 240 × 240 pixels. The same shares would no longer be square in 1600 ×
  // 900.
  const square = createCropRegion({ aspect: '1:1', rect: rect(0.2, 0.2, 0.3, 0.4) });
  const whole = createCropRegion({ aspect: '4:3' });
  const cropped = { ...snapshot, crops: [square, whole] };
  session.replaceImage('b.png', cropped, 'outpaint', snapshot);
  session.handleSourceImageLoad(size(1600, 900));
  const shapes = session.store
    .getState()
    .snapshot.crops.map(({ rect: { width, height } }) => (width * 1600) / (height * 900));
  expect(shapes[0]).toBeCloseTo(1);
  expect(shapes[1]).toBeCloseTo(4 / 3);
});

test('while the editor waits for something, no step is taken', () => {
  const session = createEditSession('a.png');
  session.commitSnapshot({ ...session.store.getState().snapshot, rotation: 90 });
  const { snapshot } = session.store.getState();
  // Waiting blocks undo, commits and the display of a gesture. `toBe` below checks that even the
  // snapshot object is the same.
  session.store.setState({ busyWith: 'upscale' });
  session.undoEdit();
  session.commitSnapshot({ ...snapshot, rotation: 180 });
  session.beginGesture().show({ ...snapshot, straighten: 5 });
  expect(session.store.getState().snapshot).toBe(snapshot);
});

test('a drag is one step, whatever else happens before the hand lets go', () => {
  const session = createEditSession('a.png');
  const state = () => session.store.getState();
  const slide = (gesture: EditGesture, straighten: number) =>
    gesture.show({ ...state().snapshot, straighten });

  // Undo during a gesture takes back its changes, and the rest of the gesture does nothing.
  const undone = session.beginGesture();
  slide(undone, 5);
  // Undo first ends the gesture, which records its step, and then takes that step back. This is
  // why the redo below finds 5.
  session.undoEdit();
  slide(undone, 9);
  undone.end();
  expect(state().snapshot.straighten).toBe(0);
  session.redoEdit();
  expect(state().snapshot.straighten).toBe(5);

  const interrupted = session.beginGesture();
  slide(interrupted, 7);
  // The commit ends the drag first, so there are two steps: one to 7 and one for the rotation. The
  // later `end` adds nothing.
  session.commitSnapshot({ ...state().snapshot, rotation: 90 });
  interrupted.end();
  session.undoEdit();
  expect(state().snapshot).toMatchObject({ straighten: 7, rotation: 0 });
  session.undoEdit();
  expect(state().snapshot.straighten).toBe(5);

  const pinched = session.beginGesture();
  slide(pinched, 20);
  session.cancelActiveGestures();
  expect(state().snapshot.straighten).toBe(5);
  // Cancelling restores the edit without recording a step, so both steps undone above can still be
  // redone.
  expect(state().redoStack).toHaveLength(2);
});
