/*
 * Mounting this component starts the long-running work of the signed-in session and lays out the
 * canvas with its panels and dialogs. The effects without dependencies start once and hand React
 * their cleanup, while two others follow a value: the account id and the canvas store's
 * `openings`. `openings` and the project's `isOpening` together decide when the canvas counts as
 * ready, for the busy mark, the empty hint and outside agents alike.
 */
import { useEffect } from 'react';
import styles from './App.module.css';
import { AnalyticsBootstrap } from './analytics/AnalyticsBootstrap.tsx';
import { AskAgentButton } from './assistant/panel/AskAgentButton.tsx';
import { NewAgentPanel } from './assistant/panel/NewAgentPanel.tsx';
import { installApiRequestLogging } from './backend/call-log/index.ts';
import { CanvasSurface } from './canvas/CanvasSurface.tsx';
import { CanvasContextMenu } from './canvas/menus/CanvasContextMenu.tsx';
import { AwayNotice } from './canvas/notices/AwayNotice.tsx';
import { EmptyHint } from './canvas/notices/EmptyHint.tsx';
import { useCanvas } from './document/store.ts';
import { watchLinks } from './links/index.ts';
import { useIsPracticing } from './onboarding/index.ts';
import { Onboarding } from './onboarding/Onboarding.tsx';
import { useTutorialView } from './onboarding/tutorial-view.ts';
import { startProviderKeys } from './providers/provider-keys.ts';
import { resumeGenerations } from './queue/index.ts';
import { ApiProvidersModal } from './screens/api-providers/ApiProvidersModal.tsx';
import { FeedbackDialog } from './screens/feedback/FeedbackDialog.tsx';
import { SettingsModal } from './screens/settings/SettingsModal.tsx';
import type { DesktopAuth } from './session/use-desktop-auth.ts';
import { Alerts } from './ui/alerts.tsx';
import { followCanvasTheme } from './ui/appearance.ts';
import { useDeveloperMode } from './ui/developer-mode.ts';
import { SpokenNews } from './ui/spoken-news.tsx';
import { project, useProject } from './workflow/index.ts';
import { keepReferencesInStep } from './workflow/reference-assets.ts';
import { AssetLibraryPanel } from './workspace/asset-library/AssetLibraryPanel.tsx';
import { CreateAssetModal } from './workspace/asset-library/CreateAssetModal.tsx';
import { BlueprintPanel } from './workspace/blueprint-panel/BlueprintPanel.tsx';
import { EditNodePicture } from './workspace/EditNodePicture.tsx';
import { AssetHistoryPanel } from './workspace/history-panel/AssetHistoryPanel.tsx';
import { FullscreenMediaPreview } from './workspace/media-viewer/FullscreenMediaPreview.tsx';
import { NodeLibraryModal } from './workspace/node-library/NodeLibraryModal.tsx';
import { QueueNews } from './workspace/queue-news/QueueNews.tsx';
import { QueueStatusPanel } from './workspace/queue-panel/QueueStatusPanel.tsx';
import { StandingNotices } from './workspace/StandingNotices.tsx';
import { Toolbar } from './workspace/toolbar/Toolbar.tsx';
import { TopBar } from './workspace/top-bar/TopBar.tsx';
import { UnkeptChangesDialog } from './workspace/UnkeptChangesDialog.tsx';
import { useOutsideAgents } from './workspace/use-outside-agents.ts';

/** The canvas and everything around it, for the account that is signed in. */
export default function App({ session }: { session: DesktopAuth }) {
  const { user } = session.session ?? {};
  // With `||` an empty Firebase id falls through to the other id too. Without a session both are
  // missing and the account is undefined.
  const accountId = user?.firebaseUid || user?.id;
  // The function is the effect itself, so what it returns is what React calls on unmount. React
  // runs the effects of one component in the order written here, so the project is watched before
  // the account is switched below.
  useEffect(project.watch, []);
  useEffect(project.watchFront, []);
  useEffect(keepReferencesInStep, []);
  useEffect(watchLinks, []);
  const { beforeLeaving } = session;
  // There are no braces, so what `beforeLeaving` returns becomes the cleanup, both on unmount and
  // when `beforeLeaving` itself is another function.
  useEffect(() => beforeLeaving(project.prepareSignOut), [beforeLeaving]);
  useEffect(followCanvasTheme, []);
  useEffect(installApiRequestLogging, []);
  // The braces keep the return value of `startProviderKeys` from React, which would take it for a
  // cleanup.
  useEffect(() => {
    startProviderKeys();
  }, []);
  // This runs on mount as well, even with an undefined account, and again at each change of the
  // id.
  useEffect(() => {
    project.switchAccount(accountId);
  }, [accountId]);
  // This is 0 until a first canvas has opened, which is why 0 is treated as still opening below.
  const opened = useCanvas(({ openings }) => openings);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each canvas that opens has its own.
  useEffect(() => {
    // The value itself isn't used here. It is a dependency because generations have to be taken up
    // for each canvas that opens, not just once per mount.
    resumeGenerations();
  }, [opened]);

  const isOpening = useProject((state) => state.isOpening);
  // The lesson says itself how to begin.
  const isPracticing = useIsPracticing();
  // Both conditions are needed: before the first canvas, `isOpening` may be false while there is
  // nothing yet to work on.
  useOutsideAgents(!isOpening && opened > 0);
  return (
    <main className={styles.canvas} data-testid="canvas" aria-busy={isOpening || opened === 0}>
      <AnalyticsBootstrap />
      <CanvasSurface />
      {!isPracticing && <EmptyHint isOpening={isOpening || opened === 0} />}
      <QueueStatusPanel />
      <AssetLibraryPanel />
      <AssetHistoryPanel />
      <BlueprintPanel />
      <QueueNews />
      <SpokenNews />
      <Toolbar session={session} />
      <TopBar />
      <AskAgentButton />
      <NewAgentPanel />
      <StandingNotices />
      <UnkeptChangesDialog />
      <AwayNotice />
      <CanvasContextMenu />
      <Alerts />
      <NodeLibraryModal />
      <CreateAssetModal />
      <FullscreenMediaPreview />
      <EditNodePicture />
      <ApiProvidersModal />
      <SettingsModal session={session} {...useTutorialView()} />
      <Onboarding accountId={accountId} />
      {useDeveloperMode() && <FeedbackDialog />}
    </main>
  );
}
