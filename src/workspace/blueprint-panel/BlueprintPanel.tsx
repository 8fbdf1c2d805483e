/*
 * Shows the blueprint panel with two tabs, of which one body is mounted at a time. The custom tab
 * reads the shared blueprint list, asks for a fresh one when it mounts and draws a card for each
 * entry. The public tab is a fixed notice and loads nothing.
 */
import { Users, Workflow } from 'lucide-react';
import { useEffect, useState } from 'react';
import { fetchBlueprints, useBlueprints } from '../../workflow/blueprints.ts';
import { ListLoadError } from '../side-panels/ListLoadError.tsx';
import { arrowsAmongTiles, PanelTabButton, SidePanel } from '../side-panels/SidePanel.tsx';
import tiles from '../side-panels/tiles.module.css';
import { useBeginningFirst } from '../side-panels/use-beginning-first.ts';
import { BlueprintCard } from './BlueprintCard.tsx';
import styles from './blueprint-panel.module.css';

/** The saved blueprints, which can be placed on any canvas. */
export function BlueprintPanel() {
  const [tab, setTab] = useState<'custom' | 'public'>('custom');
  const tabs = { custom: 'Custom', public: 'Public' } as const;
  return (
    <SidePanel
      name="blueprint"
      label="Blueprints"
      tabs={(['custom', 'public'] as const).map((name) => (
        <PanelTabButton
          key={name}
          label={tabs[name]}
          active={tab === name}
          testId={`blueprint-tab-${name}`}
          onClick={() => setTab(name)}
        />
      ))}
    >
      {tab === 'custom' ? <OwnBlueprints /> : <SharedBlueprints />}
    </SidePanel>
  );
}

function OwnBlueprints() {
  const { blueprints, isLoading, hasLoadFailed } = useBlueprints();
  const shown = useBeginningFirst(blueprints);
  // Runs on each mount, so coming back from the public tab fetches again. The braces drop the
  // call's return value, which React would otherwise take for a cleanup.
  useEffect(() => {
    fetchBlueprints();
  }, []);
  if (isLoading) return <p className={tiles.empty}>Loading blueprints...</p>;
  // The error replaces the list only when there is nothing to show. If three blueprints are
  // already known and a later load fails, those three stay visible.
  if (blueprints.length === 0 && hasLoadFailed) {
    return <ListLoadError what="blueprints" onRetry={fetchBlueprints} />;
  }
  // Reached only after loading has ended without a failure, so an empty list here really means
  // nothing is saved.
  if (blueprints.length === 0) {
    return (
      <div className={tiles.empty}>
        <span className={tiles.sign}>
          <Workflow size={22} aria-hidden />
        </span>
        <p>No saved blueprints yet</p>
        <small>
          Select a group of nodes on the canvas, then save it as a blueprint to reuse it later.
        </small>
      </div>
    );
  }
  return (
    <ul className={styles.cards} onKeyDown={arrowsAmongTiles}>
      {shown.map((blueprint) => (
        <BlueprintCard key={blueprint.id} blueprint={blueprint} />
      ))}
    </ul>
  );
}

const SharedBlueprints = () => (
  <div className={tiles.empty}>
    <span className={tiles.sign}>
      <Users size={22} aria-hidden />
    </span>
    <p>Community Blueprints</p>
    <small>Shared blueprints from the community are coming soon.</small>
  </div>
);
