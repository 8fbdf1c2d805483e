/*
 * Puts the same grid of references into a side panel and into a window. Both share one chosen tab,
 * kept here, and differ in what happens when an asset is used: each closes its own surroundings.
 * The window follows the shared view state.
 */
import { useState } from 'react';
import { arrowsAmong } from '../../ui/arrows-among.ts';
import { closeAssetLibraryModal, useOpenView } from '../../ui/open-view.ts';
import { Window, WindowHeader } from '../../ui/window.tsx';
import { closeSidePanel } from '../side-panels/open-panel.ts';
import { SidePanel } from '../side-panels/SidePanel.tsx';
import { AssetLibraryGrid, type AssetTab, AssetTabs } from './AssetLibraryGrid.tsx';
import styles from './asset-library.module.css';

/**
 * The library of references: as a side panel, or as a window when it was opened from the canvas's menu.
 */
export function AssetLibraryPanel() {
  // Kept above both places, so a category chosen in the panel is still chosen when the window
  // opens.
  const [tab, setTab] = useState<AssetTab>('All');
  // The comparison turns a missing value into false, as `isOpen` needs a plain boolean.
  const isWindow = useOpenView(({ isAssetLibraryOpen }) => isAssetLibraryOpen === true);
  // One element used twice: React mounts separate buttons for each place, but both call the same
  // `setTab`.
  const tabs = <AssetTabs tab={tab} onChoose={setTab} />;
  return (
    <>
      <SidePanel name="asset-library" label="Assets" tabs={tabs}>
        <AssetLibraryGrid tab={tab} onUse={closeSidePanel} />
      </SidePanel>
      <Window
        isOpen={isWindow}
        className={styles.window}
        testId="asset-library-window"
        onClose={closeAssetLibraryModal}
      >
        <WindowHeader
          title="Asset Library"
          closeLabel="Close asset library"
          closeTestId="asset-library-window-close"
        />
        <div
          className={styles.tabs}
          role="tablist"
          aria-label="Categories"
          onKeyDown={arrowsAmong('[role="tab"]')}
        >
          {tabs}
        </div>
        <AssetLibraryGrid tab={tab} onUse={closeAssetLibraryModal} />
      </Window>
    </>
  );
}
