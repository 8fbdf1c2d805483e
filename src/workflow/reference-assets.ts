import { create } from 'zustand';
import type { LibraryAsset } from '../../shared/library-documents.ts';
import { callShell } from '../backend/shell.ts';
import { followAssets } from '../document/files/follow-assets.ts';
import { canvas } from '../document/store.ts';

interface ReferenceAssets {
  assets: readonly LibraryAsset[];
  isLoading: boolean;
  /** Nothing is known of what there is. */
  isUnread: boolean;
}

/** The person's characters, backgrounds, products, styles and sounds, newest first. */
export const useReferenceAssets = create<ReferenceAssets>(() => ({
  assets: [],
  isLoading: false,
  isUnread: false,
}));
const { getState, setState, subscribe } = useReferenceAssets;

export async function loadReferenceAssets() {
  setState({ isLoading: getState().assets.length === 0 });
  try {
    setState({ assets: await callShell('list-library-assets'), isUnread: false });
  } catch (error) {
    console.error('Failed to load library:', error);
    setState({ isUnread: true });
  } finally {
    setState({ isLoading: false });
  }
}

const without = (assetId: string) => getState().assets.filter(({ id }) => id !== assetId);

export async function deleteReferenceAsset(assetId: string) {
  await callShell('delete-library-asset', { assetId });
  setState({ assets: without(assetId) });
}

type Change = Parameters<typeof callShell<'update-library-asset'>>[1];

/** Puts another picture and other words into one that there is; answers with what it is now. */
export async function changeReferenceAsset(change: Change) {
  const { asset } = await callShell('update-library-asset', change);
  setState({ assets: [asset, ...without(asset.id)] });
  return asset;
}

/** Cards and prompts go on showing what the library holds, wherever it was changed. */
export function keepReferencesInStep() {
  const follow = () => {
    const { assets } = getState();
    if (assets.length === 0) return;
    const byId = new Map(assets.map((asset) => [asset.id, asset]));
    const changes = canvas.getState().nodes.flatMap((node) => {
      const patch = followAssets(node, byId);
      return patch ? { kind: 'patch' as const, id: node.id, patch } : [];
    });
    if (changes.length > 0) canvas.mend(changes);
  };
  loadReferenceAssets();
  const stops = [
    subscribe((now, before) => now.assets !== before.assets && follow()),
    canvas.subscribe((now, before) => now.nodes !== before.nodes && follow()),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
