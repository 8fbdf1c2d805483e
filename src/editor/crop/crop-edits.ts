/*
 * Changes the list of crops, and the turn and mirroring of the picture. The commands read the
 * session's store, build a new snapshot and commit it, leaving the old one as it was, so the
 * spoken news can still be worded from it. The id of the chosen crop lives in the store beside the
 * snapshot, not in it. shiftCrop differs from the rest: it works on a snapshot it is given and
 * returns the result uncommitted, so a running drag can apply it afresh to the state from before
 * the drag.
 */
import { speak } from '../../ui/spoken-news.tsx';
import type { Editor } from '../editor-context.tsx';
import {
  applyCropGesture,
  type CropAspect,
  type CropHandle,
  defaultCropRectForAspect,
  fitCropRectToAspect,
  normalizeCropRect,
} from '../model/crop-rect.ts';
import { type NormalizedRect, normalizeAngle, type Size } from '../model/geometry.ts';
import {
  type CropRegion,
  createCropRegion,
  type EditSnapshot,
  findCrop,
  frameOf,
  patchSnapshotGeometry,
  updateCrop,
} from '../model/snapshot.ts';
import type { Point } from '../view-layout.ts';

/** The colour of each crop, by its place in the list, which tells crops apart. */
export const CROP_COLORS = [
  'rgb(245, 245, 244)',
  'rgb(239, 68, 68)',
  'rgb(59, 130, 246)',
  'rgb(250, 204, 21)',
  'rgb(34, 197, 94)',
  'rgb(249, 115, 22)',
] as const;
/**
 * Tied to the palette, so that no crop is added for whose place there is no colour.
 */
export const MAX_CROPS = CROP_COLORS.length;
const CROP_COPY_OFFSET = 0.04;

/** Adds a copy of the chosen crop, a little to the side, and chooses it. */
export function addCrop({ session }: Editor) {
  const { snapshot, activeCropId, naturalSize } = session.store.getState();
  if (snapshot.crops.length >= MAX_CROPS) return;
  const { rect, aspect, cornerRadius } = findCrop(snapshot, activeCropId);
  const { size, ratio } = frameOf(naturalSize, snapshot);
  const moved = normalizeCropRect({
    ...rect,
    x: aside(rect.x, rect.width),
    y: aside(rect.y, rect.height),
  });
  const added = createCropRegion({
    aspect,
    cornerRadius,
    rect: fitCropRectToAspect(moved, aspect, size, ratio),
  });
  session.commitSnapshot({ ...snapshot, crops: [...snapshot.crops, added] });
  // Must follow the commit, because selectCrop looks the id up in the store and ignores one it
  // does not find.
  selectCrop({ session }, added.id);
  speak(`Crop ${snapshot.crops.length + 1} is added and selected`);
}

/**
 * Steps forwards if the copy still fits, otherwise backwards, but not past 0. With a length of
 * 0.3, a start of 0.5 becomes 0.54, while 0.68 would pass the limit of 0.7 and becomes 0.64. A
 * crop of full length stays at 0, so its copy lies exactly over it.
 */
const aside = (start: number, length: number) =>
  start + CROP_COPY_OFFSET <= 1 - length
    ? start + CROP_COPY_OFFSET
    : Math.max(0, start - CROP_COPY_OFFSET);

/** Deletes the chosen crop and chooses the next one. */
export function deleteCrop({ session }: Editor) {
  const { snapshot, activeCropId } = session.store.getState();
  // At least one crop has to remain, since the other commands look up a chosen one.
  if (snapshot.crops.length === 1) return;
  const place = snapshot.crops.indexOf(findCrop(snapshot, activeCropId));
  const crops = snapshot.crops.filter((_, index) => index !== place);
  session.commitSnapshot({ ...snapshot, crops });
  // The crop after the deleted one has moved into its place. If the last was deleted, the new last
  // is taken: of three crops, deleting place 2 gives min(2, 1) = 1.
  const next = Math.min(place, crops.length - 1);
  selectCrop({ session }, crops[next]?.id ?? '');
  speak(`Crop ${place + 1} is deleted, crop ${next + 1} of ${crops.length} is selected`);
}

export function selectCrop({ session }: Pick<Editor, 'session'>, activeCropId: string) {
  const { snapshot } = session.store.getState();
  if (snapshot.crops.some(({ id }) => id === activeCropId)) {
    session.store.setState({ activeCropId });
  }
}

/**
 * "free" keeps the rectangle as it is and just lifts the constraint. Any other aspect replaces it
 * with the default rectangle for that aspect, so the crop's former position and size are not
 * carried over.
 */
export function changeCropAspect({ session, view }: Editor, aspect: CropAspect) {
  const { snapshot, activeCropId, naturalSize } = session.store.getState();
  const { size, ratio } = frameOf(naturalSize, snapshot);
  view.markViewTransition();
  session.commitSnapshot(
    updateCrop(snapshot, activeCropId, (crop) => ({
      ...crop,
      aspect,
      rect:
        aspect === 'free' ? crop.rect : defaultCropRectForAspect(aspect, size, undefined, ratio),
    })),
  );
}

export function rotateQuarterTurn({ session, view }: Editor, direction: -1 | 1) {
  const { snapshot, naturalSize } = session.store.getState();
  const rotation = normalizeAngle(snapshot.rotation + 90 * direction);
  view.markViewTransition();
  session.commitSnapshot(patchSnapshotGeometry(snapshot, { rotation }, naturalSize));
  speak(`Turned to ${rotation}°`);
}

/** Mirrors the picture along its own axes, which swap after a quarter turn. */
export function toggleFlip({ session }: Editor, side: 'flipHorizontal' | 'flipVertical') {
  const { snapshot } = session.store.getState();
  session.commitSnapshot({ ...snapshot, [side]: !snapshot[side] });
  // This is the snapshot from before the change, so true means that the mirroring was just taken
  // away.
  speak(snapshot[side] ? 'Flipped back' : 'Flipped');
}

export type CropMode = 'move' | CropHandle;

/** Moves or resizes a crop. The distance is a share of the frame's size. */
export function shiftCrop(
  snapshot: EditSnapshot,
  id: string,
  mode: CropMode,
  { x, y }: Point,
  naturalSize: Size,
) {
  const { size, ratio } = frameOf(naturalSize, snapshot);
  const shift = ({ rect, aspect }: CropRegion): NormalizedRect =>
    applyCropGesture(rect, mode, x, y, aspect, size, ratio);
  return updateCrop(snapshot, id, (crop) => ({ ...crop, rect: shift(crop) }));
}
