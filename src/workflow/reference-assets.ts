/*
 * Holds the library's references in one store and carries their changes over to the nodes on the
 * canvas. Loading, deleting and changing all end by putting a new `assets` array into that store.
 * `keepReferencesInStep` listens to the store and to the canvas, so a node is patched whether its
 * reference or the node itself changed last.
 */
import type { LibraryAsset } from '../../shared/library-documents.ts';
import { createAccountStore } from '../backend/kept-for-account.ts';
import { callShell } from '../backend/shell.ts';
import { followAssets } from '../document/files/follow-assets.ts';
import { canvas } from '../document/store.ts';

interface ReferenceAssets {
  assets: readonly LibraryAsset[];
  isLoading: boolean;
  /** Whether the list could not be loaded. */
  hasLoadFailed: boolean;
}

/** The references in the library, the newest first. */
export const useReferenceAssets = createAccountStore<ReferenceAssets>(() => ({
  assets: [],
  isLoading: false,
  hasLoadFailed: false,
}));
const { getState, setState, subscribe } = useReferenceAssets;

export async function loadReferenceAssets() {
  // Only an empty list counts as loading. A reload leaves the references that are already there in
  // place, also when it fails.
  setState({ isLoading: getState().assets.length === 0 });
  try {
    setState({ assets: await callShell('list-library-assets'), hasLoadFailed: false });
  } catch (error) {
    console.error('Failed to load library:', error);
    setState({ hasLoadFailed: true });
  } finally {
    setState({ isLoading: false });
  }
}

const without = (assetId: string) => getState().assets.filter(({ id }) => id !== assetId);

/**
 * The list changes only after the shell has deleted the reference, so a rejected call leaves it as
 * it was and reaches the caller.
 */
export async function deleteReferenceAsset(assetId: string) {
  await callShell('delete-library-asset', { assetId });
  setState({ assets: without(assetId) });
}

type Change = Parameters<typeof callShell<'update-library-asset'>>[1];

/** Changes a reference in the library and answers its new version. */
export async function changeReferenceAsset(change: Change) {
  const { asset } = await callShell('update-library-asset', change);
  // Moves the reference to the front, or adds it if it wasn't in the list. `without` reads the
  // list after the answer, so changes made during the call are kept.
  setState({ assets: [asset, ...without(asset.id)] });
  return asset;
}

/** Updates cards and prompts whenever a reference in the library changes. */
export function keepReferencesInStep() {
  const follow = () => {
    const { assets } = getState();
    if (assets.length === 0) return;
    const byId = new Map(assets.map((asset) => [asset.id, asset]));
    const changes = canvas.getState().nodes.flatMap((node) => {
      const patch = followAssets(node, byId);
      return patch ? { id: node.id, patch } : [];
    });
    // New nodes make `follow` run again through the canvas subscription. That ends once
    // `followAssets` has no patch left, which is why an empty list of changes must not be applied.
    if (changes.length > 0) canvas.correctUnsaved(changes);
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
