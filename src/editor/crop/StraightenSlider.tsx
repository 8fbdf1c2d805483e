import { useEdit, useEditor } from '../editor-context.tsx';
import { patchSnapshotGeometry } from '../model/snapshot.ts';
import { useSliderGesture } from '../slider-gesture.ts';
import styles from './straighten-slider.module.css';

const MOST = 45;
const STRAIGHTEN_TICK_COUNT = 37;
const MIDDLE = (STRAIGHTEN_TICK_COUNT - 1) / 2;

/** Rounds to one decimal. Adding 0 turns -0 into 0. */
const round = (angle: number) => Number(angle.toFixed(1)) + 0;

/** Turns the picture by up to 45 degrees. Each drag and each held key is one undo step. */
export function StraightenSlider() {
  const { session } = useEditor();
  const angle = useEdit(({ snapshot }) => round(snapshot.straighten));
  const { change, handlers } = useSliderGesture();
  return (
    <div className={styles.straighten} data-testid="image-edit-straighten-wrapper">
      <label htmlFor="image-edit-straighten" className={styles.readout}>
        {angle}°
      </label>
      <div className={styles.scale} aria-hidden>
        {Array.from({ length: STRAIGHTEN_TICK_COUNT }, (_, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they are all that ever will be.
          <span key={index} data-mark={markOf(Math.abs(index - MIDDLE))} />
        ))}
      </div>
      <input
        id="image-edit-straighten"
        data-testid="image-edit-straighten"
        className={styles.input}
        type="range"
        min={-MOST}
        max={MOST}
        step={0.1}
        value={angle}
        aria-label="Straighten image"
        aria-valuetext={`${angle} degrees`}
        onChange={({ target }) => {
          const { naturalSize } = session.store.getState();
          const straighten = target.valueAsNumber;
          change((before) => patchSnapshotGeometry(before, { straighten }, naturalSize));
        }}
        {...handlers}
      />
    </div>
  );
}

/** The kind of a tick. Ticks are 2.5 degrees apart. */
function markOf(fromMiddle: number) {
  if (fromMiddle === 0) return 'middle';
  if (fromMiddle % 6 === 0) return 'fifteen';
  return fromMiddle % 2 === 0 ? 'five' : undefined;
}
