/*
 * Lays out the canvas with its panels and dialogs, and ties the open project to the signed-in
 * account. Its effects start the project watcher, the theme and the provider keys once, then
 * switch the project when the account changes. Each canvas that opens raises or changes
 * `generation`, which makes waiting generations resume.
 */
import { useEffect } from 'react';
import { AnalyticsBootstrap } from '../analytics/AnalyticsBootstrap.tsx';
import { resumeGenerations } from '../generation/generate-node.ts';
import { startProviderKeys } from '../generation/provider-keys.ts';
import { QueueStatusPanel } from '../queue/QueueStatusPanel.tsx';
import { ApiProvidersModal } from '../screens/api-providers/ApiProvidersModal.tsx';
import type { DesktopAuth } from '../session/use-desktop-auth.ts';
import { Alerts } from '../ui/alerts.tsx';
import { followCanvasTheme } from '../ui/appearance.ts';
import { project, useProject } from '../workflow/index.ts';
import { NodeLibraryModal } from '../workspace/node-library/NodeLibraryModal.tsx';
import { SaveTrouble } from '../workspace/SaveTrouble.tsx';
import { Toolbar } from '../workspace/toolbar/Toolbar.tsx';
import { TopBar } from '../workspace/top-bar/TopBar.tsx';
import styles from './App.module.css';
import { CanvasContextMenu } from './menus/CanvasContextMenu.tsx';
import { useCanvas } from './store.ts';
import { CanvasSurface } from './surface/CanvasSurface.tsx';
import { AwayNotice } from './view/AwayNotice.tsx';
import { EmptyHint } from './view/EmptyHint.tsx';

/** The canvas and everything around it, for the account that is signed in. */
export default function App({ session }: { session: DesktopAuth }) {
  const { user } = session.session ?? {};
  // An empty `firebaseUid` falls through to `id`. Without a session the result is undefined, and
  // that too is passed to `switchAccount`.
  const accountId = user?.firebaseUid || user?.id;
  // React runs these effects in the order they stand, so watching begins before the first
  // `switchAccount` below.
  useEffect(project.watch, []);
  const { beforeLeaving } = session;
  useEffect(() => beforeLeaving(project.putAway), [beforeLeaving]);
  useEffect(followCanvasTheme, []);
  // The braces keep the return value from React, which would take it for a cleanup.
  useEffect(() => {
    startProviderKeys();
  }, []);
  // Depends on the id alone, so a new session object for the same account doesn't switch the
  // project again.
  useEffect(() => {
    project.switchAccount(accountId);
  }, [accountId]);
  // Zero counts as no canvas opened yet: the page stays busy and the empty hint stays away.
  const opened = useCanvas(({ generation }) => generation);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each canvas that opens has its own.
  useEffect(() => {
    resumeGenerations();
  }, [opened]);

  const isOpening = useProject((state) => state.isOpening);
  return (
    <main className={styles.canvas} data-testid="canvas" aria-busy={isOpening || opened === 0}>
      <AnalyticsBootstrap />
      <CanvasSurface />
      {!isOpening && opened > 0 && <EmptyHint />}
      <QueueStatusPanel />
      <Toolbar session={session} />
      <TopBar />
      <SaveTrouble />
      <AwayNotice />
      <CanvasContextMenu />
      <Alerts />
      <NodeLibraryModal />
      <ApiProvidersModal />
    </main>
  );
}
