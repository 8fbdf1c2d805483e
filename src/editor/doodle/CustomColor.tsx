/*
 * Joins the colour picker to the drawing colour. A picked colour is stored as customColor and also
 * applied as the current colour, so the picker can still show it after a swatch of the palette was
 * chosen. The span around the picker passes presses and keys to the slider gesture, whose change
 * function then receives the colours picked.
 */
import { useShallow } from 'zustand/react/shallow';
import { ColorPickerPopover } from '../../ui/colors/ColorPickerPopover.tsx';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { useEditor } from '../editor-context.tsx';
import { useSliderGesture } from '../slider-gesture.ts';
import styles from './doodle-controls.module.css';
import { applyDoodleColor } from './doodle-edits.ts';
import { doodlesOf, useDoodles } from './doodle-state.ts';
import { DOODLE_COLORS, isSameColor } from './doodle-tools.ts';

/** The button for any other colour. All colours of one drag in the picker are one undo step. */
export function CustomColor() {
  const editor = useEditor();
  const { playHoverSound, stopHoverSound } = useSounds();
  const { change, handlers } = useSliderGesture();
  // React events bubble through the component tree, so the span hears the picker's events even if
  // its popover is rendered elsewhere in the DOM.
  const hand = {
    // These run before the picker's own handlers, which change the colour.
    onPointerDownCapture: handlers.onPointerDown,
    onKeyDownCapture: handlers.onKeyDown,
    onPointerUp: handlers.onPointerUp,
    onPointerCancel: handlers.onPointerCancel,
    onKeyUp: handlers.onKeyUp,
  };
  const { color, customColor } = useDoodles(
    useShallow(({ color, customColor }) => ({ color, customColor })),
  );
  // There is no flag for a custom colour: it is any colour that matches none of the palette.
  const isChosen = !DOODLE_COLORS.some(({ value }) => isSameColor(color, value));
  return (
    <Tooltip label="Custom">
      <span
        data-testid="image-edit-doodle-color-custom"
        onPointerEnter={playHoverSound}
        onPointerLeave={stopHoverSound}
        {...hand}
      >
        <ColorPickerPopover
          data-testid="image-edit-doodle-fluid-color-picker"
          triggerAriaLabel="Custom doodle color"
          triggerShowValue={false}
          triggerClassName={isChosen ? `${styles.custom} ${styles.chosen}` : styles.custom}
          value={customColor}
          onOpenChange={(isOpen) => {
            // Opening the picker already switches from a palette colour to the last custom one.
            // This happens outside the gesture, so change is not passed.
            if (isOpen && !isChosen) applyDoodleColor(editor, customColor);
          }}
          onValueChange={(_, { hex }) => {
            doodlesOf(editor).setState({ customColor: hex });
            applyDoodleColor(editor, hex, change);
          }}
        />
      </span>
    </Tooltip>
  );
}
