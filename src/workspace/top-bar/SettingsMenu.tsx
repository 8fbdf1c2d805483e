/*
 * Builds the settings menu, with entries for saving, a new canvas, the API providers, the theme,
 * touch mode and sound. The project store tells when the last save was, and both ways to save call
 * the same function. Entries that lead elsewhere close the menu first, while saving leaves it open
 * so that its confirmation can be seen.
 */
import { Check, Clock, FilePlus2, KeyRound, Save, Settings } from 'lucide-react';
import { useState } from 'react';
import { openApiProviders } from '../../screens/api-providers/open-state.ts';
import { MenuButton, MenuDivider, MenuItem } from '../../ui/menu-button.tsx';
import { project, useProject } from '../../workflow/index.ts';
import { AudioModeChoice } from './AudioModeChoice.tsx';
import { ThemeEntry } from './ThemeEntry.tsx';
import { TouchModeEntry } from './TouchMode.tsx';
import styles from './top-bar.module.css';

/**
 * How long the confirmation of a save replaces the usual label, in milliseconds.
 */
const FLASH_MS = 1500;

export const SettingsMenu = ({ onNew }: { onNew(): void }) => (
  <MenuButton
    testId="topbar-settings"
    label="Settings"
    face={<Settings size={16} />}
    align="right"
    width={224}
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
        <ThemeEntry close={close} />
        <TouchModeEntry />
        <MenuDivider />
        <AudioModeChoice />
      </>
    )}
  </MenuButton>
);

/**
 * Shows the time of the last save, or an entry to save now as long as there is none. The store is
 * subscribed to, so a save while the menu is open turns the entry into the time.
 */
function LastSaved() {
  const lastSavedAt = useProject((state) => state.lastSavedAt);
  const timeOf = (moment: number) =>
    new Date(moment).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });
  return (
    <>
      {lastSavedAt ? (
        <p className={styles.lastSaved}>
          <Clock size={13} /> Last saved: {timeOf(lastSavedAt)}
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
    // A save that resolves to a falsy value ends here, so that success is never shown for it.
    if (!(await project.save())) return;
    setSaved(true);
    setTimeout(() => setSaved(false), FLASH_MS);
  };
  return (
    <MenuItem
      testId="topbar-settings-save"
      className={isSaved ? styles.saved : undefined}
      icon={isSaved ? <Check size={15} /> : <Save size={15} />}
      // Written letter by letter, the confirmation would be gone before it can be read.
      scramble={isSaved ? undefined : 'slow'}
      onClick={save}
    >
      {isSaved ? 'Saved successfully' : 'Save'}
    </MenuItem>
  );
}
