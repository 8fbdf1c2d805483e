/*
 * Draws a recording as a strip and turns pointer drags and keys on its handles into new ranges. It
 * keeps only which handle is held; the range comes in as a prop and goes out through `onMove`, so
 * the caller must pass the new one back for a handle to move. Both kinds of input end in `move`,
 * where `moveRange` applies the limits. Positions are shares of the duration, so the width in
 * pixels matters only when a drag begins.
 */
import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react';
import { clamp } from '../../../../shared/clamp.ts';
import { followPointer } from '../../surface/follow-pointer.ts';
import { screenPointOf } from '../../surface/surface-element.ts';
import styles from './trim.module.css';
import {
  exactClockText,
  moveRange,
  SHORTEST,
  type TrimGrip,
  type TrimRange,
} from './trim-range.ts';

/**
 * A grip added to `TrimGrip` without its texts here fails to compile.
 */
const grips = {
  range: { label: 'Slip trim segment', title: 'Move the part to keep' },
  start: { label: 'Set trim start', title: 'Trim start' },
  end: { label: 'Set trim end', title: 'Trim end' },
} satisfies Record<TrimGrip, object>;

const BIG_STEP = 1;

interface RangeStripProps {
  range: TrimRange;
  duration: number;
  /** Whether the whole range can be dragged at once. */
  canSlip?: boolean;
  isDisabled: boolean;
  /** Called with the new range and the time of the dragged end, which the player then shows. */
  onMove(range: TrimRange, time: number): void;
  /** The waveform or film strip of the whole recording. */
  children: ReactNode;
}

/** A recording from left to right, with the range to keep between two handles. */
export function RangeStrip(props: RangeStripProps) {
  const { range, duration, canSlip, isDisabled, onMove, children } = props;
  const strip = useRef<HTMLDivElement>(null);
  const first = useRef<HTMLDivElement>(null);
  // Set only during a pointer drag, to show the time beside the held end.
  const [held, setHeld] = useState<TrimGrip>();
  // The first handle takes the focus: the arrow keys work at once, and Space doesn't press the button
  // that opened the editor.
  useEffect(() => first.current?.focus({ preventScroll: true }), []);
  // A duration of 0 gives "0%" instead of a division by zero. In 10 s, a range of 3 to 5 s lies
  // between 30% and 50%.
  const shareOf = (seconds: number) => `${duration > 0 ? (seconds / duration) * 100 : 0}%`;

  // The reported time is the one after the limits: dragging the start of 3 to 5 s to 9 reports
  // 4.9. Slipping the whole range reports its start.
  const move = (grip: TrimGrip, time: number) => {
    const next = moveRange(grip, range, time, duration);
    onMove(next, grip === 'end' ? next.end : next.start);
  };
  const timeOf = (grip: TrimGrip) => (grip === 'end' ? range.end : range.start);

  const press = (event: PointerEvent<HTMLElement>, grip: TrimGrip) => {
    if (event.button !== 0) return;
    // Dragging a handle must not drag the card.
    event.stopPropagation();
    event.preventDefault();
    // The pressed handle takes the focus, so the arrow keys go on from where the drag ends.
    event.currentTarget.focus({ preventScroll: true });
    const width = strip.current?.getBoundingClientRect().width ?? 0;
    if (isDisabled || width === 0) return;
    // A drag counts from where it began, so the handle doesn't jump to the pointer. On a strip of
    // 500 px for 10 s, 50 px to the right moves a start at 3 s to 3 + 50 / 500 * 10 = 4 s. `move`
    // also keeps the range from the time of the press, so a slipped range doesn't change its
    // length step by step.
    const from = screenPointOf(event).x;
    const before = timeOf(grip);
    setHeld(grip);
    followPointer(event.nativeEvent, {
      move: ({ x }) => move(grip, before + ((x - from) / width) * duration),
      end: () => setHeld(undefined),
    });
  };

  const pressKey = (event: KeyboardEvent, grip: TrimGrip) => {
    const step = event.shiftKey ? BIG_STEP : SHORTEST;
    // These times are only requests: End on a whole range of 3 to 5 s in 10 s asks for 10, and
    // `moveRange` stops it at 8 to 10.
    const times: Record<string, number> = {
      ArrowLeft: timeOf(grip) - step,
      ArrowDown: timeOf(grip) - step,
      ArrowRight: timeOf(grip) + step,
      ArrowUp: timeOf(grip) + step,
      Home: 0,
      End: duration,
    };
    const time = times[event.key];
    // Other keys, such as Escape, and shortcuts with a modifier go on to the handlers further out.
    if (time === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    event.stopPropagation();
    // A disabled strip still swallows its keys, so they don't scroll the page or act on something
    // else.
    if (!isDisabled) move(grip, clamp(time, 0, duration));
  };

  return (
    <div
      ref={strip}
      className={styles.strip}
      style={{ '--heard-from': shareOf(range.start) } as CSSProperties}
      data-testid="trim-strip"
    >
      {children}
      <span className={styles.outside} style={{ left: 0, width: shareOf(range.start) }} />
      <span className={styles.outside} style={{ left: shareOf(range.end), right: 0 }} />
      <span className={styles.playhead} />
      {(canSlip ? (['range', 'start', 'end'] as const) : (['start', 'end'] as const)).map(
        (grip) => (
          <div
            key={grip}
            ref={grip === 'start' ? first : undefined}
            role="slider"
            tabIndex={isDisabled ? -1 : 0}
            className={styles[grip]}
            style={{
              left: shareOf(timeOf(grip)),
              ...(grip === 'range' && { width: shareOf(range.end - range.start) }),
            }}
            title={grips[grip].title}
            aria-label={grips[grip].label}
            aria-disabled={isDisabled}
            aria-valuemin={0}
            aria-valuemax={duration}
            aria-valuenow={timeOf(grip)}
            aria-valuetext={exactClockText(timeOf(grip))}
            data-owns-keys
            data-testid={`trim-${grip}`}
            onPointerDown={(event) => press(event, grip)}
            onKeyDown={(event) => pressKey(event, grip)}
          >
            {held === grip && grip !== 'range' && (
              <span className={styles.time}>{exactClockText(timeOf(grip))}</span>
            )}
          </div>
        ),
      )}
      <span
        className={styles.frame}
        style={{ left: shareOf(range.start), width: shareOf(range.end - range.start) }}
      />
    </div>
  );
}
