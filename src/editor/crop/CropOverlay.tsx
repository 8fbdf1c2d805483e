/*
 * Lays the crops over the zoomed and panned picture and offers the active one for moving, resizing
 * and rounding. Crops are stored as shares of the picture, so the overlay takes the picture's size
 * on screen and places its children in percent. Pointer and key events of all handles bubble up to
 * one fieldset, which passes them to crop-gestures; the changed snapshot then comes back through
 * the edit store. A hidden status element puts the active crop into words.
 */
import { type CSSProperties, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import unseen from '../../ui/unseen.module.css';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { type CropRegion, findCrop } from '../model/snapshot.ts';
import { useSettledText } from '../use-settled-text.ts';
import { CROP_COLORS } from './crop-edits.ts';
import { type Corner, createNudging, dragCrop } from './crop-gestures.ts';
import styles from './crop-overlay.module.css';

/**
 * Each place serves as the grip's name in `data-grip` and in the test id; the words go into the
 * label for screen readers.
 */
const CROP_HANDLES = [
  ['nw', 'top left'],
  ['n', 'top edge'],
  ['ne', 'top right'],
  ['e', 'right edge'],
  ['se', 'bottom right'],
  ['s', 'bottom edge'],
  ['sw', 'bottom left'],
  ['w', 'left edge'],
] as const;
/**
 * Places with two letters are the corners. The cast states what the length check has sorted out.
 */
const RADIUS_CORNERS = CROP_HANDLES.filter(([place]) => place.length === 2) as [Corner, string][];
const ARROW_KEYS = 'ArrowLeft ArrowRight ArrowUp ArrowDown';

/**
 * Whole percents are enough for speech: 0.333 is read as 33%.
 */
const percent = (share: number) => `${Math.round(share * 100)}%`;

/** What a screen reader says of a crop when it has changed. */
const describeCrop = ({ rect, cornerRadius }: CropRegion) =>
  [
    `${percent(rect.width)} wide, ${percent(rect.height)} high`,
    `${percent(rect.x)} from the left, ${percent(rect.y)} from the top`,
    cornerRadius > 0 && `corner radius ${percent(cornerRadius)}`,
  ]
    .filter(Boolean)
    .join(', ');

/**
 * The crops drawn over the picture. The part outside the chosen crop is darkened; the chosen one has
 * handles.
 */
export function CropOverlay() {
  const { snapshot, activeCropId } = useEdit(
    useShallow(({ snapshot, activeCropId }) => ({ snapshot, activeCropId })),
  );
  // These are the pixels of the whole picture at the present zoom, not just of its visible part.
  const { imageWidth, imageHeight, pan } = useView(
    useShallow(({ zoomLayout: { imageWidth, imageHeight }, pan }) => ({
      imageWidth,
      imageHeight,
      pan,
    })),
  );
  // Must be the very object from `snapshot.crops`: below, it is left out of the inactive crops and
  // its index is found by identity.
  const chosen = findCrop(snapshot, activeCropId);
  // A status element is read out when its text changes, so the description goes through
  // useSettledText and not straight into it.
  const words = useSettledText(describeCrop(chosen));
  // The corner radius is a share of the shorter side in pixels. A crop of 0.5 × 0.5 on 800 × 600
  // measures 400 × 300, so a radius of 0.1 gives 30 pixels. A radius of 0 sets no style.
  const placeOf = ({ rect, cornerRadius }: CropRegion): CSSProperties => ({
    left: `${rect.x * 100}%`,
    top: `${rect.y * 100}%`,
    width: `${rect.width * 100}%`,
    height: `${rect.height * 100}%`,
    borderRadius:
      cornerRadius * Math.min(rect.width * imageWidth, rect.height * imageHeight) || undefined,
  });
  return (
    <div
      className={styles.overlay}
      data-testid="image-edit-crop-overlay"
      data-follows-view
      style={{
        width: imageWidth,
        height: imageHeight,
        transform: `translate(${pan.x}px, ${pan.y}px)`,
      }}
    >
      <div className={styles.dimmer} style={placeOf(chosen)} />
      {snapshot.crops.map(
        (crop, index) =>
          crop !== chosen && (
            <div
              key={crop.id}
              className={styles.inactive}
              style={{ ...placeOf(crop), color: CROP_COLORS[index] }}
              data-testid={`image-edit-inactive-crop-${index}`}
              data-crop-color={CROP_COLORS[index]}
            />
          ),
      )}
      <CropSelection
        index={snapshot.crops.indexOf(chosen)}
        radius={chosen.cornerRadius}
        width={chosen.rect.width * imageWidth}
        height={chosen.rect.height * imageHeight}
        place={placeOf(chosen)}
      />
      <span role="status" className={unseen.unseen} data-testid="image-edit-crop-words">
        {words}
      </span>
    </div>
  );
}

/**
 * Width and height are pixels on the screen, while the radius is still a share of the shorter
 * side.
 */
interface CropSelectionProps {
  index: number;
  radius: number;
  width: number;
  height: number;
  place: CSSProperties;
}

/**
 * The distance in pixels that the radius handles keep from the edges even without rounding, away
 * from the resize handles.
 */
const CROP_RADIUS_HANDLE_INSET = 32;
/** On a smaller crop, the handles for its corner radius would cover the middle, by which it is moved. */
const LEAST_FOR_RADIUS = 96;

function CropSelection({ index, radius, width, height, place }: CropSelectionProps) {
  const editor = useEditor();
  // Made once and kept, because each nudge changes the snapshot and renders this again while the
  // key may still be down.
  const [nudging] = useState(() => createNudging(editor));
  const [isHeld, setHeld] = useState(false);
  const color = CROP_COLORS[index];
  const shorterSide = Math.min(width, height);
  // The longer side decides: a crop of 200 × 40 keeps these handles, one of 80 × 60 has none.
  const radiusCorners = Math.max(width, height) < LEAST_FOR_RADIUS ? [] : RADIUS_CORNERS;
  // The handles move inwards as the radius grows, but not past the middle. At 400 × 300 with a
  // radius of 0.1 this is 32 + 30 = 62; at 200 × 40 without one it stops at 20.
  const inset = Math.min(shorterSide / 2, CROP_RADIUS_HANDLE_INSET + radius * shorterSide);
  return (
    <fieldset
      className={styles.selection}
      style={{ ...place, color, '--inset': `${inset}px` } as CSSProperties}
      aria-label="Crop selection. Use arrow keys to move it; hold Shift for larger steps."
      aria-keyshortcuts={ARROW_KEYS}
      data-testid="image-edit-crop-selection"
      data-crop-color={color}
      data-crop-index={index}
      data-crop-interaction="true"
      data-held={isHeld || undefined}
      data-grip="move"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move it.
      tabIndex={0}
      onPointerDown={(event) => {
        // The handles have no pointer handlers of their own, so a press on one arrives here as
        // well. The crop is marked as held only if dragCrop accepts the press, and its callback
        // takes the mark away again.
        if (dragCrop(editor, event, () => setHeld(false))) setHeld(true);
      }}
      {...nudging}
    >
      <span className={styles.thirds} />
      <span
        className={styles.outline}
        data-visible={radius > 0 || undefined}
        data-testid="image-edit-crop-radius-outline"
      />
      {CROP_HANDLES.map(([grip, words]) => (
        <button
          key={grip}
          type="button"
          className={styles.handle}
          aria-label={`Resize crop from ${words}. Use arrow keys; hold Shift for larger steps.`}
          aria-keyshortcuts={ARROW_KEYS}
          data-testid={`image-edit-crop-handle-${grip}`}
          data-crop-interaction="true"
          data-grip={grip}
        />
      ))}
      {radiusCorners.map(([corner, words]) => (
        <button
          key={corner}
          type="button"
          className={styles.radius}
          aria-label={`Adjust crop corner radius from ${words}`}
          aria-keyshortcuts={ARROW_KEYS}
          data-testid={`image-edit-crop-radius-${corner}`}
          data-grip={`radius-${corner}`}
        />
      ))}
    </fieldset>
  );
}
