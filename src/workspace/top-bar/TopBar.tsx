/*
 * Lays out the bar and holds the state of the two dialogs that its menus can open. Both menus and
 * the menu actions share one way to start a new canvas, so the check for unsaved changes applies
 * to each of them. The right part is removed while the assistant is open, but the dialogs are
 * rendered outside it.
 */
import { useState } from 'react';
import { canvas } from '../../document/store.ts';
import { McpConnectDialog } from '../../screens/mcp-connect/McpConnectDialog.tsx';
import { Mark } from '../../ui/mark.tsx';
import { MenuButton } from '../../ui/menu-button.tsx';
import { useOpenView } from '../../ui/open-view.ts';
import { project } from '../../workflow/index.ts';
import { useMenuActions } from '../use-menu-actions.ts';
import { BackendStatus } from './backend-status.tsx';
import { CanvasTitle } from './CanvasTitle.tsx';
import { menuSounds } from './menu-sounds.ts';
import { RecentProjectsMenu } from './RecentProjectsMenu.tsx';
import { TopBarSettingsMenu } from './TopBarSettingsMenu.tsx';
import { TouchSelectButton } from './TouchMode.tsx';
import styles from './top-bar.module.css';
import { UnsavedChangesDialog } from './UnsavedChangesDialog.tsx';
import { ZoomMenu } from './ZoomMenu.tsx';

/**
 * The bar over the canvas: the projects and the title on the left, the zoom and the settings on the
 * right.
 */
export function TopBar() {
  const [isAsking, setAsking] = useState(false);
  // Kept here and not in the settings menu, which closes before it asks for this dialog and would
  // take the state with it.
  const [isConnecting, setConnecting] = useState(false);
  // Starts a new canvas at once if nothing would be lost. Otherwise it only opens the question,
  // and what happens to the changes is decided there.
  const startNewCanvasFlow = () => {
    if (canvas.hasUnsavedChanges()) setAsking(true);
    else project.startNew();
  };
  useMenuActions(startNewCanvasFlow);
  // The open assistant covers the right part of the bar.
  const isChatOpen = useOpenView((view) => view.isChatOpen);
  return (
    <header className={styles.bar} data-testid="topbar">
      <div className={styles.left} data-canvas-overlay {...menuSounds}>
        <MenuButton
          testId="topbar-projects"
          label="Recent projects"
          className={styles.logo}
          face={<Mark size={22} />}
          width={240}
        >
          {(close) => <RecentProjectsMenu close={close} onNew={startNewCanvasFlow} />}
        </MenuButton>
        <CanvasTitle />
      </div>
      {!isChatOpen && (
        <div className={styles.right} data-canvas-overlay {...menuSounds}>
          {window.morlavex && <BackendStatus />}
          <TouchSelectButton />
          <ZoomMenu />
          <hr className={styles.divider} aria-hidden />
          <TopBarSettingsMenu onNew={startNewCanvasFlow} onConnect={() => setConnecting(true)} />
        </div>
      )}
      {isAsking && <UnsavedChangesDialog onDone={() => setAsking(false)} />}
      <McpConnectDialog isOpen={isConnecting} onClose={() => setConnecting(false)} />
    </header>
  );
}
