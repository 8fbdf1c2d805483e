import type { PointerEvent } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { createArrowGesture } from '../arrow-gesture.ts';
import type { Editor } from '../editor-context.tsx';
import { followPointer } from '../follow-pointer.ts';
import { type EditSnapshot, findCrop, updateCrop } from '../model/snapshot.ts';
import type { Point } from '../view-layout.ts';
import { type CropMode, shiftCrop } from './crop-edits.ts';

export type Corner = 'nw' | 'ne' | 'sw' | 'se';
/** What is taken hold of: the whole crop, an edge or a corner of it, or the roundness of its corners. */
export type CropGrip = CropMode | `radius-${Corner}`;

const CROP_NUDGE_STEP = 0.01;
const SHIFT_FACTOR = 5;

const gripOf = ({ target }: { target: EventTarget }) =>
  (target as Element).closest<HTMLElement>('[data-grip]');

/** The chosen crop after its grip was moved, by parts of the frame. */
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

/** Follows the pointer with what it has taken hold of. */
export function dragCrop(editor: Editor, event: PointerEvent, onOver: () => void) {
  const currentTarget = gripOf(event);
  const { imageWidth, imageHeight } = editor.view.getState().zoomLayout;
  if (!currentTarget || event.button !== 0 || !imageWidth || !imageHeight) return false;
  // The picture below is not to be moved.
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
