/*
 * Shows aspect ratios as a strip of toggle buttons with one shared tile that moves behind the
 * hovered or focused option. The choice itself belongs to the owner: a click reports the value and
 * then asks to be closed, and Escape only asks to be closed. The component keeps nothing but the
 * place and visibility of the tile.
 */
import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { ChoiceStrip } from '../ChoiceStrip.tsx';
import type { CropAspect } from '../model/crop-rect.ts';
import styles from './aspect-ratio-menu.module.css';
import { AspectIcon, type AspectPreset, CROP_ASPECT_PRESETS } from './aspects.tsx';

interface AspectRatioMenuProps {
  /**
   * Should be among the options, since only the option with this value is pressed, can be reached
   * by Tab and takes the focus at the start.
   */
  aspect: CropAspect;
  ariaLabel?: string;
  options?: readonly AspectPreset[];
  testId?: string;
  /**
   * Goes before each option's value, with the colon replaced: 3:2 ends in "-3-2".
   */
  testIdPrefix?: string;
  onChange(aspect: CropAspect): void;
  onClose(): void;
}

/**
 * The width of the tile in pixels, needed to centre it on options of other widths.
 */
const TILE = 58;

/** A row of aspect ratios that replaces the tool's controls while it is open. */
export function AspectRatioMenu({
  aspect,
  ariaLabel = 'Crop aspect ratio',
  options = CROP_ASPECT_PRESETS,
  testId = 'image-edit-aspect-menu',
  testIdPrefix = 'image-edit-aspect',
  onChange,
  onClose,
}: AspectRatioMenuProps) {
  /** The place of the tile behind the hovered or focused option. */
  const [hover, setHover] = useState({ left: 0, isSeen: false });
  const chosen = useRef<HTMLButtonElement>(null);
  // The button that opened the menu is gone, so the chosen option takes the focus.
  useEffect(() => chosen.current?.focus({ preventScroll: true }), []);
  const tile = useRef<HTMLSpanElement>(null);
  // The tile is placed relative to its offset parent, so that element's left edge is subtracted.
  // With the row at 50 and an option at 200 that is 80 wide, left is 200 - 50 + (80 - 58) / 2 =
  // 161. The chosen option gets no tile.
  const follow = ({ currentTarget }: SyntheticEvent<HTMLButtonElement>) => {
    const row = tile.current?.offsetParent?.getBoundingClientRect();
    const { left, width } = currentTarget.getBoundingClientRect();
    setHover({
      left: left - (row?.left ?? 0) + (width - TILE) / 2,
      isSeen: currentTarget.ariaPressed !== 'true',
    });
  };
  // Keeps the place while hiding, so the tile does not jump to the start of the row.
  const leave = () => setHover(({ left }) => ({ left, isSeen: false }));
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    // Without this, the same key press would also reach the handlers of the elements around the
    // menu.
    event.stopPropagation();
    onClose();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape closes whatever in it has the focus.
    <div data-testid={testId} onPointerLeave={leave} onKeyDown={onKeyDown}>
      <ChoiceStrip label={ariaLabel} className={styles.row}>
        <span
          ref={tile}
          className={styles.hover}
          style={{ left: hover.left }}
          data-visible={hover.isSeen}
          data-testid={`${testId}-hover-indicator`}
        />
        {options.map(({ value, label }) => (
          <Tooltip key={value} label={label}>
            <button
              ref={value === aspect ? chosen : undefined}
              type="button"
              className={styles.option}
              aria-label={`${label} aspect ratio`}
              aria-pressed={value === aspect}
              tabIndex={value === aspect ? 0 : -1}
              data-testid={`${testIdPrefix}-${value.replace(':', '-')}`}
              onPointerEnter={follow}
              onFocus={follow}
              onBlur={leave}
              onClick={() => {
                // The value is reported before closing, because closing removes this menu.
                // Choosing the present aspect again closes it as well.
                onChange(value);
                onClose();
              }}
            >
              <span className={styles.tile}>
                <AspectIcon aspect={value} size={25} />
              </span>
              {label}
            </button>
          </Tooltip>
        ))}
      </ChoiceStrip>
    </div>
  );
}
