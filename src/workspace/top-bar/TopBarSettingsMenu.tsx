/*
 * Builds the settings menu of the top bar, with entries for saving, a new canvas, a restart, the
 * API providers, the MCP connection, the theme, touch mode and sound. Starting a canvas and
 * connecting are handed to the parent, while the other entries act by themselves. Whether the menu
 * is open is also written to a store, so that code outside this component can know it. The time of
 * the last save comes from the project store, which saving from either entry goes through.
 */
import { Cable, Check, Clock, FilePlus2, KeyRound, RotateCw, Save, Settings } from 'lucide-react';
import { useState } from 'react';
import { openApiProviders } from '../../providers/open-api-providers.ts';
import { MenuButton, MenuDivider, MenuItem } from '../../ui/menu-button.tsx';
import { timeOfDay } from '../../ui/time-of-day.ts';
import { project, useProject } from '../../workflow/index.ts';
import { offerRestart } from '../../workflow/restart.ts';
import { AppAudioModeSelector } from './AppAudioModeSelector.tsx';
import { useSettingsMenuOpen } from './settings-menu-open.ts';
import { ThemeEntry } from './ThemeEntry.tsx';
import { TouchModeEntry } from './TouchMode.tsx';
import styles from './top-bar.module.css';

/**
 * Milliseconds for which the save entry shows its check mark and confirmation.
 */
const FLASH_MS = 1500;

interface SettingsMenuProps {
  onNew(): void;
  /**
   * Called after the menu has closed, so the dialog it opens must belong to the parent.
   */
  onConnect(): void;
}

export const TopBarSettingsMenu = ({ onNew, onConnect }: SettingsMenuProps) => (
  <MenuButton
    testId="topbar-settings"
    label="Settings"
    face={<Settings size={16} />}
    align="right"
    width={224}
    onOpenChange={(isOpen) => useSettingsMenuOpen.setState(isOpen)}
  >
    {(close) => (
      <>
        <LastSaved />
        <SaveEntry />
        <MenuItem
          testId="topbar-settings-new"
          icon={<FilePlus2 size={15} />}
          scramble="slow"
          onClick={() => {
            close();
            onNew();
          }}
        >
          New
        </MenuItem>
        <MenuItem
          testId="topbar-settings-restart"
          icon={<RotateCw size={15} />}
          scramble="slow"
          onClick={() => {
            // The menu closes first, so that it isn't left open over whatever the restart offers.
            close();
            offerRestart();
          }}
        >
          Restart
        </MenuItem>
        <MenuDivider />
        <MenuItem
          testId="topbar-settings-api"
          icon={<KeyRound size={15} />}
          scramble="slow"
          onClick={() => {
            close();
            openApiProviders();
          }}
        >
          API Providers
        </MenuItem>
        <MenuItem
          testId="topbar-settings-mcp"
          icon={<Cable size={15} />}
          scramble="slow"
          onClick={() => {
            close();
            onConnect();
          }}
        >
          MCP Connect
        </MenuItem>
        <ThemeEntry close={close} />
        <TouchModeEntry />
        <MenuDivider />
        <AppAudioModeSelector />
      </>
    )}
  </MenuButton>
);

/**
 * A missing time brings up an entry that saves at once. When the store gets a time, the entry
 * gives way to plain text, even while the menu is open.
 */
function LastSaved() {
  const lastSavedAt = useProject((state) => state.lastSavedAt);
  return (
    <>
      {lastSavedAt ? (
        <p className={styles.lastSaved}>
          <Clock size={13} /> Last saved: {timeOfDay(lastSavedAt)}
        </p>
      ) : (
        <MenuItem
          testId="topbar-settings-save-now"
          icon={<Clock size={15} />}
          scramble="slow"
          onClick={project.save}
        >
          Save now
        </MenuItem>
      )}
      <MenuDivider />
    </>
  );
}

function SaveEntry() {
  const [isSaved, setSaved] = useState(false);
  const save = async () => {
    // The confirmation waits for the save to finish and appears only if it reports success. After
    // a falsy result the label stays as it was.
    if (!(await project.save())) return;
    setSaved(true);
    setTimeout(() => setSaved(false), FLASH_MS);
  };
  return (
    <MenuItem
      testId="topbar-settings-save"
      className={isSaved ? styles.saved : undefined}
      icon={isSaved ? <Check size={15} /> : <Save size={15} />}
      // No animation for the confirmation, which is visible only for a moment.
      scramble={isSaved ? undefined : 'slow'}
      onClick={save}
    >
      {isSaved ? 'Saved successfully' : 'Save'}
    </MenuItem>
  );
}
