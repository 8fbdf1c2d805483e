/*
 * Draws a vertical rail whose items either act on click or merely show a status, and keeps two
 * discs behind them in step with the chosen item and the pointer. The rail finds the nearest
 * enabled item from the measured positions of the rendered elements, so the index written into
 * each element has to match its place in the list. A button passes clicks, presses and keys to a
 * hold helper that decides when the action runs. With repetition off, only the click reaches that
 * helper.
 */
import {
  type CSSProperties,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../../ui/tooltip/TooltipGroup.tsx';
import unseen from '../../ui/unseen.module.css';
import { createHoldRepeat } from './hold-repeat.ts';
import styles from './tool-rail.module.css';

export interface ToolRailItem {
  id: string;
  label: string;
  content: ReactNode;
  testId: string;
  active?: boolean;
  disabled?: boolean;
  /** Without it, the item is a status display and not a button. */
  onClick?(): void;
  repeatOnHold?: boolean;
  /** The text that screen readers read out when it changes. */
  statusText?: string;
}

interface ToolRailProps {
  ariaLabel: string;
  items: readonly ToolRailItem[];
  tooltipPlacement: 'left' | 'right';
}

/** A column of round buttons. A disc marks the chosen button, and a fainter one follows the pointer. */
export function ToolRail({ ariaLabel, items, tooltipPlacement }: ToolRailProps) {
  // This is -1 when no item is active. The active disc is then left out, and the hidden near disc
  // rests at the first place.
  const active = items.findIndex((item) => item.active);
  const [near, setNear] = useState<number>();
  const isNearSeen = near !== undefined && near !== active;

  // A finger doesn't hover, so a touch would leave the faint disc behind at the place last
  // touched.
  const followPointer = ({ currentTarget, clientY, pointerType }: PointerEvent<HTMLElement>) => {
    if (pointerType === 'touch') return;
    // The elements come in document order, which is the order of the items, so a position in this
    // array is also an item index. With middles at 20 and 60 and the pointer at 45, the distances
    // are 25 and 15, and the second item wins.
    const distances = [...currentTarget.querySelectorAll('[data-toolbar-item-index]')].map(
      (element, index) => {
        const { top, height } = element.getBoundingClientRect();
        return items[index]?.disabled ? Infinity : Math.abs(top + height / 2 - clientY);
      },
    );
    const least = Math.min(...distances);
    // With no items, or only disabled ones, the least distance is Infinity and no disc follows the
    // pointer. On a tie the upper item wins.
    setNear(Number.isFinite(least) ? distances.indexOf(least) : undefined);
  };

  return (
    <TooltipGroup
      role="group"
      aria-label={ariaLabel}
      className={styles.rail}
      onPointerMove={followPointer}
      onPointerLeave={() => setNear(undefined)}
    >
      <span
        className={`${styles.disc} ${styles.near}`}
        style={at(near ?? active)}
        data-toolbar-proximity-indicator="true"
        data-visible={isNearSeen}
      />
      {active >= 0 && (
        <span
          className={`${styles.disc} ${styles.active}`}
          style={at(active)}
          data-toolbar-active-indicator="true"
          data-faint={isNearSeen || undefined}
        />
      )}
      {items.map((item, index) => (
        <Tooltip key={item.id} label={item.label} placement={tooltipPlacement} block>
          {item.onClick ? (
            <ToolRailButton index={index} {...item} onClick={item.onClick} />
          ) : (
            <RailStatus index={index} {...item} />
          )}
        </Tooltip>
      ))}
    </TooltipGroup>
  );
}

/**
 * The stylesheet gets the index as a custom property. The lower limit turns the -1 for "none
 * active" into 0.
 */
const at = (index: number) => ({ '--at': Math.max(0, index) }) as CSSProperties;

const HOLD_KEYS = ['Enter', ' '];

type Indexed = ToolRailItem & { index: number };

function ToolRailButton({
  index,
  label,
  content,
  testId,
  active,
  disabled = false,
  repeatOnHold = false,
  onClick,
}: Indexed & { onClick(): void }) {
  const { playClickSound, playHoverSound, stopHoverSound } = useSounds();
  // The hold helper is created only once, so it reads the handler through this ref. Otherwise a
  // held button would go on calling the handler of the first render, with outdated values.
  const newest = useRef(onClick);
  newest.current = onClick;
  // Kept in state because the helper owns the running timer and the held key, which must survive
  // the renders that its own action causes.
  const [hold] = useState(() =>
    createHoldRepeat(() => {
      playClickSound();
      newest.current();
    }),
  );

  useEffect(() => {
    // A button that becomes disabled while held runs the cleanup below, which ends the repetition.
    if (!repeatOnHold || disabled) return;
    const listening = new AbortController();
    const { signal } = listening;
    // Listening on the window also catches a release outside the button. The release comes before
    // the click, so the helper already knows whether that click still counts.
    window.addEventListener('pointerup', hold.release, { signal, capture: true });
    window.addEventListener('pointercancel', hold.stop, { signal, capture: true });
    window.addEventListener('blur', hold.stop, { signal });
    return () => {
      listening.abort();
      hold.stop();
    };
  }, [hold, repeatOnHold, disabled]);

  return (
    <button
      type="button"
      className={styles.item}
      aria-label={label}
      aria-pressed={active}
      disabled={disabled}
      data-active={active ?? false}
      data-toolbar-item-index={index}
      data-testid={testId}
      onClick={hold.click}
      onPointerEnter={playHoverSound}
      onPointerLeave={stopHoverSound}
      {...(repeatOnHold && {
        onPointerDown: (event) => {
          if (event.button === 0 && event.isPrimary) hold.press();
        },
        onKeyDown: (event) => {
          if (!HOLD_KEYS.includes(event.key)) return;
          // Without this the browser would also make a click of the key, and a short press would
          // act twice.
          event.preventDefault();
          // The helper's timer sets the pace, not the key repetition of the system.
          if (!event.repeat) hold.pressKey(event.key);
        },
        onKeyUp: (event) => {
          if (!HOLD_KEYS.includes(event.key)) return;
          event.preventDefault();
          hold.releaseKey(event.key);
        },
        onBlur: hold.stop,
      })}
    >
      {content}
    </button>
  );
}

function RailStatus({ index, label, content, testId, active, disabled, statusText }: Indexed) {
  return (
    <div
      className={styles.item}
      aria-disabled={disabled}
      data-active={active ?? false}
      data-toolbar-item-index={index}
      data-testid={testId}
    >
      <span aria-hidden>{content}</span>
      <span className={unseen.unseen} role={statusText && 'status'}>
        {statusText ?? label}
      </span>
    </div>
  );
}
