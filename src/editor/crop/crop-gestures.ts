import type { PointerEvent } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { createArrowGesture } from '../arrow-gesture.ts';
import type { Editor } from '../editor-context.tsx';
import { followPointer } from '../follow-pointer.ts';
import { type EditSnapshot, findCrop, updateCrop } from '../model/snapshot.ts';
import type { Point } from '../view-layout.ts';
import { type CropMode, shiftCrop } from './crop-edits.ts';

export type Corner = 'nw' | 'ne' | 'sw' | 'se';
/** What is being dragged: the whole crop, one of its edges or corners, or its corner radius. */
type CropGrip = CropMode | `radius-${Corner}`;

const CROP_NUDGE_STEP = 0.01;
const SHIFT_FACTOR = 5;

const gripOf = ({ target }: { target: EventTarget }) =>
  (target as Element).closest<HTMLElement>('[data-grip]');

/** The edit after the chosen crop was dragged by this distance, as a share of the frame's size. */
function moveGrip({ session, view }: Editor, before: EditSnapshot, grip: CropGrip, by: Point) {
  const { activeCropId, naturalSize } = session.store.getState();
  if (!grip.startsWith('radius-')) {
    return shiftCrop(before, activeCropId, grip as CropMode, by, naturalSize);
  }
  const { imageWidth, imageHeight } = view.getState().zoomLayout;
  const { rect } = findCrop(before, activeCropId);
  const shorterSide = Math.min(rect.width * imageWidth, rect.height * imageHeight);
  const inwards =
    (by.x * imageWidth * (grip.endsWith('w') ? 1 : -1) +
      by.y * imageHeight * (grip.includes('-n') ? 1 : -1)) /
    2;
  return updateCrop(before, activeCropId, (crop) => ({
    ...crop,
    cornerRadius: clamp(crop.cornerRadius + inwards / shorterSide, 0, 0.5),
  }));
}

/** Drags a crop or one of its handles with the pointer. Answers whether a drag has begun. */
export function dragCrop(editor: Editor, event: PointerEvent, onOver: () => void) {
  const currentTarget = gripOf(event);
  const { imageWidth, imageHeight } = editor.view.getState().zoomLayout;
  if (!currentTarget || event.button !== 0 || !imageWidth || !imageHeight) return false;
  // Without this, the press would also move the picture.
  event.stopPropagation();
  const { pointerId, clientX, clientY } = event;
  const gesture = editor.session.beginGesture();
  const onMove = (event: Pick<PointerEvent, 'clientX' | 'clientY'>) => {
    const by = {
      x: (event.clientX - clientX) / imageWidth,
      y: (event.clientY - clientY) / imageHeight,
    };
    const grip = currentTarget.dataset.grip as CropGrip;
    gesture.show(moveGrip(editor, gesture.before, grip, by));
  };
  const onCancel = () => {
    gesture.end();
    onOver();
  };
  followPointer(
    { currentTarget, pointerId },
    {
      onMove,
      onEnd(event) {
        onMove(event);
        onCancel();
      },
      onCancel,
    },
  );
  return true;
}

export const createNudging = (editor: Editor) =>
  createArrowGesture(editor.session, (snapshot, { x, y }, event) => {
    const grip = gripOf(event)?.dataset.grip as CropGrip | undefined;
    const step = event.shiftKey ? SHIFT_FACTOR * CROP_NUDGE_STEP : CROP_NUDGE_STEP;
    return grip && moveGrip(editor, snapshot, grip, { x: x * step, y: y * step });
  });
