/*
 * Gathers the state that the lesson's cards depend on into one plain object. It subscribes to the
 * canvas, the queue, the assistant and the open menus and views, so the component that uses it
 * renders again when one of these values changes. Most selectors reduce their store to a simple
 * value, which spares renders for unrelated changes.
 */
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { assistant } from '../../assistant/assistant.ts';
import { useDraft } from '../../assistant/run/draft.ts';
import { useOpenMenu } from '../../canvas/activity/menu-store.ts';
import { useNodes, useScene } from '../../document/store.ts';
import { useApiProvidersOpen } from '../../providers/open-api-providers.ts';
import { generationQueue } from '../../queue/index.ts';
import {
  type ManagedModelsState,
  useManagedState,
} from '../../screens/api-providers/managed-state.ts';
import { useOpenView } from '../../ui/open-view.ts';
import { useNodeLibraryOpen } from '../../workspace/node-library/open-state.ts';
import { useSettingsMenuOpen } from '../../workspace/top-bar/settings-menu-open.ts';
import { useTutorial } from '../index.ts';
import type { Situation } from './lesson-step.ts';
import { findTutorialNodes } from './tutorial-nodes.ts';

/**
 * The cards don't distinguish between models being set up and being repaired: both count as
 * coming.
 */
const MANAGED_MODELS: Record<ManagedModelsState, Situation['managedModels']> = {
  ready: 'ready',
  provisioning: 'coming',
  repairing: 'coming',
  unavailable: 'away',
};

/** What the person sees at this moment of the lesson. */
export function useSituation(): Situation {
  const record = useTutorial((life) => life.record);
  const { image, video } = findTutorialNodes(
    useNodes((nodes) => nodes),
    record,
  );
  // The list of cancelled jobs is a new array on each run, so useShallow keeps the former one
  // while its ids are the same. A node is named as selected only if it is the sole one: ['a']
  // gives 'a', while ['a', 'b'] and an empty selection give undefined.
  return {
    image,
    video,
    cancelledNodeIds: useStore(
      generationQueue.store,
      useShallow(({ jobs }) =>
        jobs.flatMap(({ status, nodeId }) => (status === 'cancelled' ? [nodeId] : [])),
      ),
    ),
    selectedNodeId: useScene(({ selectedNodeIds: [id, ...more] }) =>
      more.length ? undefined : id,
    ),
    isNodeLibraryOpen: useNodeLibraryOpen(),
    isConnectorMenuOpen: useOpenMenu(({ menu }) => menu?.kind === 'node-connector'),
    isSettingsMenuOpen: useSettingsMenuOpen(),
    isApiProvidersOpen: useApiProvidersOpen(),
    isChatOpen: useOpenView((view) => view.isChatOpen === true),
    hasDraftForMorly: useDraft(({ text }) => text.trim() !== ''),
    isAgreementAwaited: useStore(assistant.store, (state) => state.unsentTurn !== undefined),
    isMorlyBuilding: useStore(assistant.store, (state) => state.isRunning),
    managedModels: MANAGED_MODELS[useManagedState()],
  };
}
