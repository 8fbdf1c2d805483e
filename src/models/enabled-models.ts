/*
 * Keeps the switched-on models in `localStorage` and in a store that components can follow. A
 * second list holds the ids that existed at the last write, which tells a model that was switched
 * off from one that is new.
 */
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import { createWindowStore } from '../backend/kept-for-account.ts';
import { readStored } from '../backend/read-stored.ts';

const ENABLED = 'apiProviders_enabledModels';
const KNOWN = 'apiProviders_knownModels';

/**
 * Undefined means that no list is stored. An empty list is different: everything is switched off.
 */
function readIds(key: string): string[] | undefined {
  const stored = readStored(key);
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : undefined;
}

/** The models that the person has not switched off. Models that come with an update are switched on. */
export function readEnabledModelIds(): ReadonlySet<string> {
  const enabled = readIds(ENABLED);
  if (!enabled) return new Set(ALL_MODEL_IDS);
  // With a enabled, a and b known, and a, b and c in the catalog, b stays off and c is switched
  // on.
  const known = new Set([...enabled, ...(readIds(KNOWN) ?? [])]);
  return new Set([...enabled, ...ALL_MODEL_IDS.filter((id) => !known.has(id))]);
}

export function writeEnabledModelIds(ids: ReadonlySet<string>) {
  localStorage.setItem(ENABLED, JSON.stringify([...ids]));
  localStorage.setItem(KNOWN, JSON.stringify(ALL_MODEL_IDS));
  // `true` replaces the state; merging would not keep it a Set.
  useEnabledModelIds.setState(ids, true);
}

export const useEnabledModelIds = createWindowStore(readEnabledModelIds);

export function toggleModel(modelId: string) {
  // Changes a copy, since the store must get a new Set to notice the change.
  const ids = new Set(useEnabledModelIds.getState());
  if (!ids.delete(modelId)) ids.add(modelId);
  writeEnabledModelIds(ids);
}
