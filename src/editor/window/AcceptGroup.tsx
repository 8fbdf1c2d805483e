/*
 * Offers the ways out of the editor and turns the session's busy state into what the buttons say
 * and allow. Both ways of saving run through one function, which closes the menu and hands the
 * chosen mode to the parent. Cancel only opens a question; the discarding happens once that is
 * confirmed.
 */
import { ChevronDown } from 'lucide-react';
import { type PointerEvent, useId, useRef } from 'react';
import { Button } from '../../ui/button.tsx';
import { MenuItem, PopupMenu } from '../../ui/menu-button.tsx';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { useSpokenNews } from '../../ui/spoken-news.tsx';
import { useEdit, useEditor } from '../editor-context.tsx';
import styles from './accept-group.module.css';
import type { EditedImage } from './save-edits.ts';

/** The buttons that close the editor, with or without saving. */
export function AcceptGroup({ onAccept }: { onAccept(mode: EditedImage['mode']): void }) {
  const { openConfirmation } = useEditor();
  const { playClickSound, playHoverSound, stopHoverSound } = useSounds();
  const busyWith = useEdit((edit) => edit.busyWith);
  // One crop or none leaves both ways of saving open. From two crops on, Overwrite is disabled,
  // while Save New stays available.
  const hasSeveralCrops = useEdit(({ snapshot }) => snapshot.crops.length > 1);
  // Ties the arrow button to the menu. The browser opens the menu through this ID, so the button's
  // own click handler only plays a sound.
  const menuId = useId();
  const menu = useRef<HTMLDivElement>(null);
  const isBusy = busyWith !== undefined;
  // Polishing disables the buttons like other work does, but the main button keeps saying "Accept"
  // and nothing is spoken.
  const isWorking = isBusy && busyWith !== 'polishing';
  // Saving counts as working too, so it has to be tested first, or its own word would never
  // appear.
  const words = busyWith === 'saving' ? 'Saving…' : isWorking ? 'Working…' : 'Accept';
  useSpokenNews(isWorking ? words : undefined);
  // Shared by the three buttons outside the menu, so Cancel is blocked during work as well. The
  // menu items set their own disabled state, because Overwrite has a further condition.
  const common = {
    disabled: isBusy,
    onPointerEnter: (_: PointerEvent) => playHoverSound(),
    onPointerLeave: stopHoverSound,
  };
  // The menu is closed before the parent is told, so it doesn't stay open over the editor while
  // the picture is saved.
  const accept = (mode: EditedImage['mode']) => {
    menu.current?.hidePopover();
    onAccept(mode);
  };
  return (
    <div className={styles.ways}>
      <Button
        testId="image-edit-cancel"
        look="quiet"
        className={styles.cancel}
        {...common}
        onClick={() => {
          playClickSound();
          openConfirmation('close');
        }}
      >
        Cancel
      </Button>
      <fieldset className={styles.accept} aria-label="Accept image edits">
        <Button
          testId="image-edit-accept"
          look="primary"
          aria-label="Accept and save new"
          {...common}
          onClick={() => {
            playClickSound();
            accept('new-node');
          }}
        >
          {words}
        </Button>
        <Button
          testId="image-edit-save-options"
          look="primary"
          className={styles.options}
          aria-label="Show save options"
          aria-haspopup="menu"
          popoverTarget={menuId}
          {...common}
          onClick={playClickSound}
        >
          <ChevronDown size={16} aria-hidden />
        </Button>
      </fieldset>
      <PopupMenu
        ref={menu}
        id={menuId}
        aria-label="Save options"
        className={styles.menu}
        data-testid="image-edit-save-menu"
      >
        <MenuItem
          role="menuitem"
          testId="image-edit-save-new-node"
          disabled={isBusy}
          onClick={() => accept('new-node')}
        >
          Save New
        </MenuItem>
        <MenuItem
          role="menuitem"
          testId="image-edit-save-overwrite"
          disabled={isBusy || hasSeveralCrops}
          title={
            hasSeveralCrops
              ? 'Overwrite is unavailable for multiple crops'
              : 'Overwrite the source image'
          }
          onClick={() => accept('overwrite')}
        >
          Overwrite
        </MenuItem>
      </PopupMenu>
    </div>
  );
}
