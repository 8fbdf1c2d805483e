/*
 * Lays out the toolbar and sends its presses to the shared open states of the node library, the
 * side panels and the settings. The panel buttons keep no state of their own: they toggle a name
 * in the store and read from it whether they are pressed. So they also follow when a panel is
 * closed from elsewhere.
 */
import { History, Images, Plus, Workflow } from 'lucide-react';
import type { ReactNode } from 'react';
import type { DesktopAuth } from '../../session/use-desktop-auth.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../../ui/tooltip/TooltipGroup.tsx';
import { openNodeLibrary } from '../node-library/open-state.ts';
import {
  closeSidePanel,
  type SidePanelName,
  toggleSidePanel,
  useOpenPanel,
} from '../side-panels/open-panel.ts';
import { AccountButton } from './AccountButton.tsx';
import styles from './toolbar.module.css';

/** The buttons on the left that open the node library, the side panels and the settings. */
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
          onClick={() => {
            // The library opens in place of a side panel, so whichever one is open is closed
            // first. Nothing happens here if none is.
            closeSidePanel();
            openNodeLibrary();
          }}
        >
          <Plus size={18} aria-hidden />
        </button>
      </Tooltip>
      <PanelButton name="asset-library" label="Assets" icon={<Images size={17} aria-hidden />} />
      <PanelButton name="history" label="History" icon={<History size={17} aria-hidden />} />
      <PanelButton name="blueprint" label="Blueprints" icon={<Workflow size={17} aria-hidden />} />
      <AccountButton session={session} />
    </TooltipGroup>
  );
}

/**
 * The name is the key in the store and also part of the test id, so "history" gives
 * "toolbar-history".
 */
interface PanelButtonProps {
  name: SidePanelName;
  label: string;
  icon: ReactNode;
}

function PanelButton({ name, label, icon }: PanelButtonProps) {
  const { playClickSound, playHoverSound } = useSounds();
  const isOpen = useOpenPanel((open) => open.name === name);
  return (
    <Tooltip label={label} placement="right">
      <IconButton
        label={label}
        testId={`toolbar-${name}`}
        aria-pressed={isOpen}
        onMouseEnter={playHoverSound}
        onClick={ignoreDoubleClick(() => {
          playClickSound();
          // Toggling twice would undo itself, so a double click must count as one press. With the
          // history open, a press on Assets switches straight to that panel, while a press on
          // History closes it.
          toggleSidePanel(name);
        })}
      >
        {icon}
      </IconButton>
    </Tooltip>
  );
}
