import { Check, Clock, FilePlus2, KeyRound, Save, Settings } from 'lucide-react';
import { useState } from 'react';
import { openApiProviders } from '../../screens/api-providers/open-state.ts';
import { MenuButton, MenuDivider, MenuItem } from '../../ui/menu-button.tsx';
import { project, useProject } from '../../workflow/index.ts';
import { AudioModeChoice } from './AudioModeChoice.tsx';
import { TouchModeEntry } from './TouchMode.tsx';
import styles from './top-bar.module.css';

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
          onClick={() => {
            close();
            openApiProviders();
          }}
        >
          API Providers
        </MenuItem>
        <TouchModeEntry />
        <MenuDivider />
        <AudioModeChoice />
      </>
    )}
  </MenuButton>
);

function LastSaved() {
  const lastSavedAt = useProject((state) => state.lastSavedAt);
  if (!lastSavedAt) return null;
  const time = new Date(lastSavedAt).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });
  return (
    <>
      <p className={styles.lastSaved}>
        <Clock size={13} /> Last saved: {time}
      </p>
      <MenuDivider />
    </>
  );
}

function SaveEntry() {
  const [isSaved, setSaved] = useState(false);
  const save = async () => {
    if (!(await project.save())) return;
    setSaved(true);
    setTimeout(() => setSaved(false), FLASH_MS);
  };
  return (
    <MenuItem
      testId="topbar-settings-save"
      className={isSaved ? styles.saved : undefined}
      icon={isSaved ? <Check size={15} /> : <Save size={15} />}
      onClick={save}
    >
      {isSaved ? 'Saved successfully' : 'Save'}
    </MenuItem>
  );
}
