import {
  createDefaultImageEffectsState,
  type ImageEffectsState,
} from '../../../shared/image-edit-effects.ts';
import {
  type CropAspect,
  DEFAULT_CROP_ASPECT,
  defaultCropRectForAspect,
  FULL_CROP_RECT,
  fitCropRectToAspect,
  rectsNearlyEqual,
} from './crop-rect.ts';
import type { DoodleObject, DoodleStroke } from './doodles.ts';
import { type NormalizedRect, rotatedAspectRatio, rotatedBounds, type Size } from './geometry.ts';

export interface CropRegion {
  id: string;
  aspect: CropAspect;
  /** The corner radius as a share of the shorter side, up to 0.5. */
  cornerRadius: number;
  /** The crop as a share of the picture after its quarter turns. */
  rect: NormalizedRect;
}

/** All edits of a picture. It is never changed: each edit makes a new one. */
export interface EditSnapshot {
  crops: readonly CropRegion[];
  /** The drawings. Later ones are above earlier ones. */
  doodleObjects: readonly DoodleObject[];
  /** The strokes that erase parts of the picture, but not of the drawings. */
  pixelEraseStrokes: readonly DoodleStroke[];
  /** The quarter turns, in degrees. */
  rotation: number;
  straighten: number;
  flipHorizontal: boolean;
  flipVertical: boolean;
  effects: ImageEffectsState;
}

export const createCropRegion = (overrides: Partial<CropRegion> = {}): CropRegion => ({
  id: crypto.randomUUID(),
  aspect: DEFAULT_CROP_ASPECT,
  cornerRadius: 0,
  rect: FULL_CROP_RECT,
  ...overrides,
});

export const createEditSnapshot = (): EditSnapshot => ({
  crops: [createCropRegion()],
  doodleObjects: [],
  pixelEraseStrokes: [],
  rotation: 0,
  straighten: 0,
  flipHorizontal: false,
  flipVertical: false,
  effects: createDefaultImageEffectsState(),
});

export const findCrop = ({ crops }: EditSnapshot, id: string) =>
  (crops.find((crop) => crop.id === id) ?? crops[0]) as CropRegion;

export const updateCrop = (
  snapshot: EditSnapshot,
  id: string,
  update: (crop: CropRegion) => CropRegion,
): EditSnapshot => ({
  ...snapshot,
  crops: snapshot.crops.map((crop) => (crop.id === id ? update(crop) : crop)),
});

/** The crop to choose after an undo or a redo. */
export function nextSelectedCropId(before: EditSnapshot, after: EditSnapshot, selectedId: string) {
  if (after.crops.some(({ id }) => id === selectedId)) return selectedId;
  const place = Math.max(
    0,
    before.crops.findIndex(({ id }) => id === selectedId),
  );
  return (after.crops[place] ?? after.crops.at(-1))?.id ?? '';
}

const NEARLY = 0.0001;

const isSameCrop = (a: CropRegion, b: CropRegion | undefined) =>
  b !== undefined &&
  a.id === b.id &&
  a.aspect === b.aspect &&
  Math.abs(a.cornerRadius - b.cornerRadius) < NEARLY &&
  rectsNearlyEqual(a.rect, b.rect);

const isSameText = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

/**
 * Compares lists item by item. Most items are the same objects, so only the others are compared as text.
 */
const isSameList = (a: readonly unknown[], b: readonly unknown[]) =>
  a === b || (a.length === b.length && a.every((one, index) => isSameText(one, b[index])));

/** Whether two snapshots hold the same edits. */
export const editSnapshotsEqual = (a: EditSnapshot, b: EditSnapshot) =>
  a === b ||
  (a.crops.length === b.crops.length &&
    a.crops.every((crop, index) => isSameCrop(crop, b.crops[index])) &&
    a.rotation === b.rotation &&
    a.straighten === b.straighten &&
    a.flipHorizontal === b.flipHorizontal &&
    a.flipVertical === b.flipVertical &&
    isSameText(a.effects, b.effects) &&
    isSameList(a.pixelEraseStrokes, b.pixelEraseStrokes) &&
    isSameList(a.doodleObjects, b.doodleObjects));

export const isFullFrameCrop = ({ rect, cornerRadius }: CropRegion) =>
  cornerRadius === 0 && rectsNearlyEqual(rect, FULL_CROP_RECT);

/** The size and ratio of the picture after its quarter turns. Crops are measured in this frame. */
export const frameOf = (natural: Size, { rotation }: Pick<EditSnapshot, 'rotation'>) => ({
  size: rotatedBounds(natural, rotation),
  ratio: rotatedAspectRatio(natural, rotation),
});

/**
 * Applies edits that may change the frame, such as a turn. Each crop keeps its place and its aspect
 * ratio.
 */
export function patchSnapshotGeometry(
  snapshot: EditSnapshot,
  patch: Partial<EditSnapshot>,
  natural: Size,
): EditSnapshot {
  const patched = { ...snapshot, ...patch };
  const { size, ratio } = frameOf(natural, patched);
  const crops = patched.crops.map((crop) => ({
    ...crop,
    rect: fitCropRectToAspect(crop.rect, crop.aspect, size, ratio),
  }));
  return { ...patched, crops };
}

/** Adapts the crops to the picture's real size, once it has loaded. */
export function refitCropsToFrame(snapshot: EditSnapshot, natural: Size): EditSnapshot {
  const { size, ratio } = frameOf(natural, snapshot);
  const crops = snapshot.crops.map((crop) => ({
    ...crop,
    rect: rectsNearlyEqual(crop.rect, FULL_CROP_RECT)
      ? defaultCropRectForAspect(crop.aspect, size, undefined, ratio)
      : fitCropRectToAspect(crop.rect, crop.aspect, size, ratio),
  }));
  return { ...snapshot, crops };
}
