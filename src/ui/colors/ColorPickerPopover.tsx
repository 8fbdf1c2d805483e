/*
 * Shows a button with the current colour and, in a native popover beside it, the colour picker.
 * Both the colour and the open state can come from props or be kept here, and a given prop wins.
 * The state drives the popover through a layout effect, while the browser can also close the
 * popover itself, which comes back through the toggle event. Both ways of changing the state meet
 * in `report`.
 */
import { type ReactNode, type Ref, useId, useLayoutEffect, useRef, useState } from 'react';
import { IconButton } from '../icon-button.tsx';
import { KIT_ICONS } from '../kit-icons.ts';
import popupStyles from '../popup.module.css';
import { togglePopover } from '../toggle-popover.ts';
import { useLingering } from '../use-lingering.ts';
import { ColorPicker, type ColorPickerProps, DEFAULT_COLOR } from './ColorPicker.tsx';
import { rgbaToHex } from './color-model.ts';
import styles from './color-picker.module.css';
import { parseColorString } from './color-text.ts';
import { ColorChip } from './SwatchRow.tsx';

interface ColorPickerPopoverProps extends Omit<ColorPickerProps, 'ref'> {
  /** The element around the button. */
  ref?: Ref<HTMLSpanElement>;
  triggerLabel?: ReactNode;
  triggerAriaLabel?: string;
  triggerLabelPosition?: 'left' | 'right';
  triggerShowValue?: boolean;
  triggerShowRemove?: boolean;
  /**
   * Called by the remove button, which does not change the colour or the open state itself.
   */
  onTriggerRemove?(): void;
  triggerClassName?: string;
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?(isOpen: boolean): void;
}

/** A button in the chosen colour that opens the colour picker. */
export function ColorPickerPopover({
  ref,
  triggerLabel,
  triggerAriaLabel,
  triggerLabelPosition = 'left',
  triggerShowValue = true,
  triggerShowRemove = false,
  onTriggerRemove,
  triggerClassName = '',
  open,
  defaultOpen = false,
  onOpenChange,
  value,
  defaultValue = DEFAULT_COLOR,
  onValueChange,
  ...picker
}: ColorPickerPopoverProps) {
  const id = useId();
  // Links the button to the popover for CSS anchor positioning. An id may hold characters that a
  // CSS name does not allow: `:r1:` becomes `--color-r1`.
  const anchor = `--color-${id.replace(/\W/g, '')}`;
  const popup = useRef<HTMLDivElement>(null);
  const [ownValue, setOwnValue] = useState(defaultValue);
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  // Uses `??` so that `open={false}` keeps the popover closed, whatever the own state says.
  const isOpen = open ?? ownOpen;
  // The picker stays mounted while it fades out.
  const { shown: isMounted } = useLingering(isOpen || undefined);
  // The argument names the state to reach, so nothing happens if the browser has already closed
  // the popover.
  useLayoutEffect(() => {
    popup.current?.togglePopover(isOpen);
  }, [isOpen]);
  // Skips a state that already holds. When the owner sets `open` to false, the popover's toggle
  // event arrives with `isOpen` already false, and `onOpenChange` is not called for the owner's
  // own change.
  const report = (next: boolean) => {
    if (next === isOpen) return;
    setOwnOpen(next);
    onOpenChange?.(next);
  };

  const shownValue = value ?? ownValue;
  // If the text cannot be read as a colour, the chip and the label use it as it stands. Otherwise
  // the chip shows the transparency, and the label leaves it out.
  const color = parseColorString(shownValue);
  return (
    <span ref={ref} className={styles.owner}>
      <button
        type="button"
        className={`${styles.trigger} ${triggerClassName}`}
        style={{ anchorName: anchor }}
        aria-label={triggerAriaLabel}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        // Tells the browser that a press on this button is not one outside of the popover.
        popoverTarget={id}
        onClick={(event) => togglePopover(event, popup.current!, report)}
      >
        {triggerLabelPosition === 'left' && triggerLabel}
        <ColorChip color={color ? rgbaToHex(color) : shownValue} size={20} />
        {triggerShowValue && (
          <span className={styles.value}>
            {color
              ? rgbaToHex({ ...color, a: 1 })
                  .slice(1)
                  .toUpperCase()
              : shownValue}
          </span>
        )}
        {triggerLabelPosition === 'right' && triggerLabel}
      </button>
      {triggerShowRemove && (
        <IconButton
          label="Remove color"
          testId="color-picker-remove"
          className={styles.remove}
          onClick={onTriggerRemove}
        >
          <KIT_ICONS.x size={14} aria-hidden />
        </IconButton>
      )}
      <div
        ref={popup}
        id={id}
        popover="auto"
        role="dialog"
        aria-label={triggerAriaLabel ?? 'Color'}
        className={`${popupStyles.popup} ${styles.popup}`}
        style={{ positionAnchor: anchor }}
        onToggle={({ newState }) => newState === 'closed' && report(false)}
      >
        {isMounted && (
          <ColorPicker
            {...picker}
            value={shownValue}
            onValueChange={(text, chosen) => {
              // Returns to the picker as `value`, which recognises its own text and keeps its
              // exact numbers. Once the picker has been unmounted, the next opening starts from
              // this text, so a grey then begins with hue 0.
              setOwnValue(text);
              onValueChange?.(text, chosen);
            }}
          />
        )}
      </div>
    </span>
  );
}
