/*
 * A popover that stands between the "Clear all" button and the deletion. Its owner opens it
 * through the ref; since it is an "auto" popover, the browser closes it on Escape or a press
 * outside, and then nothing is deleted.
 */
import { type Ref, useId, useState } from 'react';
import { Button } from '../../ui/button.tsx';
import popupStyles from '../../ui/popup.module.css';
import { ScrambleText } from '../../ui/scramble-text.tsx';
import { useEditor } from '../editor-context.tsx';
import styles from './doodle-controls.module.css';
import { clearAllDoodles } from './doodle-edits.ts';

/** Asks before all drawings are deleted. */
export function ClearDoodlesConfirmation({ ref }: { ref: Ref<HTMLDivElement> }) {
  const editor = useEditor();
  const textId = useId();
  // Affects just the look: the button turns red and its text is animated while the pointer or the
  // focus is on it. The click does not depend on it.
  const [isMeant, setMeant] = useState(false);
  const mean = () => setMeant(true);
  const doubt = () => setMeant(false);
  return (
    <div
      ref={ref}
      popover="auto"
      role="alertdialog"
      aria-label="Confirm clear all doodles"
      aria-describedby={textId}
      className={`${popupStyles.popup} ${styles.confirmation}`}
      data-testid="image-edit-doodle-clear-confirmation"
    >
      <p id={textId}>Are you sure you want to delete every doodle from this image?</p>
      <Button
        testId="image-edit-doodle-clear-confirm"
        look={isMeant ? 'danger' : 'plain'}
        onPointerEnter={mean}
        onPointerLeave={doubt}
        onFocus={mean}
        onBlur={doubt}
        onClick={({ currentTarget }) => {
          // Finds the popover from the button, so the forwarded ref need not be read here.
          currentTarget.closest<HTMLElement>('[popover]')?.hidePopover();
          clearAllDoodles(editor);
        }}
      >
        <ScrambleText text="Delete All" hovered={isMeant} speed="slow" />
      </Button>
    </div>
  );
}
