import { Plus } from 'lucide-react';
import type { DesktopAuth } from '../../session/use-desktop-auth.ts';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../../ui/tooltip/TooltipGroup.tsx';
import { openNodeLibrary } from '../node-library/open-state.ts';
import { AccountMenu } from './AccountMenu.tsx';
import styles from './toolbar.module.css';

/** The way to everything that is put on the canvas, and to one's account. */
export function Toolbar({ session }: { session: DesktopAuth }) {
  const { playHoverSound } = useSounds();
  return (
    <TooltipGroup as="nav" className={styles.toolbar} aria-label="Toolbar" data-canvas-overlay>
      <Tooltip label="Add node" placement="right">
        <button
          type="button"
          className={styles.add}
          aria-label="Add node"
          aria-haspopup="dialog"
          data-testid="toolbar-add"
          onMouseEnter={playHoverSound}
          onClick={openNodeLibrary}
        >
          <Plus size={18} aria-hidden />
        </button>
      </Tooltip>
      <AccountMenu session={session} />
    </TooltipGroup>
  );
}
