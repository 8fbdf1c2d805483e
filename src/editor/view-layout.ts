import { clamp } from '../../shared/clamp.ts';
import type { EditState } from './model/edit-session.ts';
import {
  clampPan,
  computeZoomLayout,
  coverScale,
  fitSizeInArea,
  isValidSize,
  rotatedBounds,
  type Size,
  type ZoomLayout,
} from './model/geometry.ts';
import { type CropRegion, isFullFrameCrop } from './model/snapshot.ts';

export interface Point {
  x: number;
  y: number;
}

/** The values that a person or the window's size sets. */
export interface ViewChoices {
  /** The size of the area for the picture and the controls around it. */
  stage: Size;
  zoomPercent: number;
  /** How far the picture is moved away from the middle. */
  pan: Point;
  /** The ratio that the picture will be extended to, as width and height. */
  extendedRatio?: Size;
}

/** The place of everything in the editor, in pixels of the screen. */
export interface ViewLayout {
  pan: Point;
  /** The picture's size at 100 %, before any turn. */
  displaySize: Size;
  /** The picture's size at 100 %, after its quarter turns. */
  frame: Size;
  /** The quarter turns and the straightening together, in degrees. */
  angle: number;
  /** -1 for an axis along which the picture is mirrored, otherwise 1. */
  mirror: Point;
  /** How much a straightened picture is enlarged so that its frame has no empty corners. */
  coverScale: number;
  /** The crop that fills the view. Outside the crop tool, a single crop is shown alone. */
  cropPreview?: CropRegion;
  /** How much the frame is enlarged on the screen. */
  frameScale: number;
  /** The pixels of the screen for each pixel of `displaySize`. */
  viewScale: number;
  /** The distance from the middle of the window to the middle of the frame. */
  frameOffset: Point;
  zoomLayout: ZoomLayout;
}

export const RAIL_WIDTH = 53.76;
const RAIL_GAP = 10;
const STAGE_INSET = 16;
const FRAME_SIDE_MARGIN = RAIL_WIDTH + RAIL_GAP + STAGE_INSET;
const FRAME_VERTICAL_MARGIN_RATIO = 0.155;
/** In a lower stage, the controls lie above and below it and not on it. */
const STAGE_WITH_CONTROLS = 480;

export function layOutView(
  { snapshot, naturalSize, activeTool }: EditState,
  { stage, zoomPercent, pan, extendedRatio }: ViewChoices,
): ViewLayout {
  const { rotation, straighten, flipHorizontal, flipVertical, crops } = snapshot;
  const margin =
    stage.height < STAGE_WITH_CONTROLS
      ? STAGE_INSET
      : clamp(FRAME_VERTICAL_MARGIN_RATIO * stage.height, 156, 196);
  const room: Size = {
    width: Math.max(0, stage.width - 2 * FRAME_SIDE_MARGIN),
    height: Math.max(0, stage.height - 2 * margin),
  };
  const displaySize = fitSizeInArea(naturalSize, room, rotation);
  const frame = rotatedBounds(displaySize, rotation);
  const angle = rotation + straighten;
  const cover = coverScale(displaySize, frame, angle);

  const [crop] = crops;
  const isAlone = activeTool !== 'crop' && crops.length === 1 && crop && !isFullFrameCrop(crop);
  const cropPreview = isAlone ? crop : undefined;
  const cropSize = cropPreview && {
    width: frame.width * cropPreview.rect.width,
    height: frame.height * cropPreview.rect.height,
  };
  const cropFillScale =
    cropSize && isValidSize(cropSize)
      ? Math.max(1, Math.min(room.width / cropSize.width, room.height / cropSize.height))
      : 1;

  const isExtending = activeTool === 'outpaint';
  const isComparing = activeTool === 'upscale';
  const content = isExtending
    ? fitSizeInArea(extendedRatio ?? naturalSize, room, 0)
    : cropSize
      ? {
          width: Math.max(1, cropSize.width * cropFillScale),
          height: Math.max(1, cropSize.height * cropFillScale),
        }
      : frame;
  const zoomLayout = computeZoomLayout(content, stage, zoomPercent);
  const { imageWidth, contentWidth } = zoomLayout;
  const reach = isComparing
    ? { ...zoomLayout, maxPanX: Math.max(0, (imageWidth - contentWidth / 2) / 2) }
    : zoomLayout;
  const shownPan = isExtending ? { x: 0, y: 0 } : clampPan(pan, reach);

  const frameScale = (zoomPercent / 100) * cropFillScale;
  const { x, y, width, height } = cropPreview?.rect ?? { x: 0, y: 0, width: 1, height: 1 };
  return {
    pan: shownPan,
    displaySize,
    frame,
    angle,
    mirror: { x: flipHorizontal ? -1 : 1, y: flipVertical ? -1 : 1 },
    coverScale: cover,
    cropPreview,
    frameScale,
    viewScale: frameScale * cover,
    frameOffset: {
      x: shownPan.x - (x + width / 2 - 0.5) * frame.width * frameScale,
      y: shownPan.y - (y + height / 2 - 0.5) * frame.height * frameScale,
    },
    zoomLayout,
  };
}

/** The height of the longer rail. */
const RAIL_HEIGHT = 304;

/** The place for a rail beside the picture, or over it when there is no room. */
export function placeRail(
  side: 'left' | 'right',
  stage: Size,
  { contentWidth, contentHeight }: ZoomLayout,
) {
  const edge = (stage.width - contentWidth) / 2;
  const left = Math.max(STAGE_INSET, edge - RAIL_GAP - RAIL_WIDTH);
  // Next to a low picture, such as a panorama, the rail is higher than the picture.
  const height = Math.min(Math.max(contentHeight, RAIL_HEIGHT), stage.height - 2 * STAGE_INSET);
  return {
    left: side === 'left' ? left : stage.width - left - RAIL_WIDTH,
    top: (stage.height - height) / 2,
    height: Math.max(0, height),
  };
}
