/*
 * Keeps the account's blueprints in a store and changes them through calls to the shell. A save
 * first puts a placeholder at the front of the list, which gives way to the stored blueprint or
 * disappears on failure. Loading the list and saving turn their errors into state or `undefined`,
 * whereas reading one blueprint, renaming and deleting pass a failed call on to their caller.
 */
import type { BlueprintDocument, BlueprintSummary } from '../../shared/library-documents.ts';
import type { WorkflowGroup, WorkflowNode } from '../../shared/workflow-node.ts';
import { createAccountStore, watchAccount } from '../backend/kept-for-account.ts';
import { callShell } from '../backend/shell.ts';
import { describeBlueprint, readBlueprint } from '../document/files/blueprints.ts';

/** A blueprint in the list. `isSaving` is set until the library has stored it. */
export type ListedBlueprint = Pick<BlueprintSummary, 'id' | 'name' | 'nodeCount'> &
  Partial<BlueprintSummary> & { isSaving?: true };

interface BlueprintList {
  blueprints: readonly ListedBlueprint[];
  isLoading: boolean;
  /** Whether the list could not be loaded. */
  hasLoadFailed: boolean;
}

export const useBlueprints = createAccountStore<BlueprintList>(() => ({
  blueprints: [],
  isLoading: false,
  hasLoadFailed: false,
}));
const { getState, setState } = useBlueprints;

const without = (id: string) => getState().blueprints.filter((blueprint) => blueprint.id !== id);

export async function fetchBlueprints() {
  const isSameAccount = watchAccount();
  // Only an empty list counts as loading, so a refresh leaves the blueprints that are already
  // listed in view.
  setState({ isLoading: getState().blueprints.length === 0 });
  try {
    const stored = await callShell('list-blueprints');
    // The account may have changed during the call, and this answer would then fill the list of
    // the wrong one.
    if (!isSameAccount()) return;
    // Read after the call, so that a save begun meanwhile keeps its placeholder, which the answer
    // doesn't contain.
    const saving = getState().blueprints.filter(({ isSaving }) => isSaving);
    setState({ blueprints: [...saving, ...stored], hasLoadFailed: false });
  } catch (error) {
    console.error('Failed to fetch blueprints:', error);
    setState({ hasLoadFailed: true });
  } finally {
    setState({ isLoading: false });
  }
}

/** Saves a group as a blueprint. Undefined when that has failed. */
export async function saveBlueprint(
  group: WorkflowGroup,
  nodes: readonly WorkflowNode[],
): Promise<BlueprintDocument | undefined> {
  const described = describeBlueprint(group, nodes);
  const { name, coverUrl, sourceGroupLabel } = described;
  const id = `saving-${Date.now()}`;
  const nodeCount = described.nodes.length;
  const placeholder = { id, name, coverUrl, sourceGroupLabel, nodeCount, isSaving: true } as const;
  setState({ blueprints: [placeholder, ...getState().blueprints] });
  try {
    const stored = await callShell('create-blueprint', described);
    // `without` reads the list anew, so whatever was added or deleted during the call stays that
    // way.
    setState({ blueprints: [stored, ...without(id)] });
    return stored;
  } catch (error) {
    console.error('Failed to save blueprint:', error);
    setState({ blueprints: without(id) });
    return undefined;
  }
}

export async function fetchBlueprintById(blueprintId: string) {
  try {
    return readBlueprint(await callShell('get-blueprint', { blueprintId }));
  } catch (error) {
    console.error('Failed to fetch blueprint by id:', error);
    throw error;
  }
}

export async function renameBlueprint(blueprintId: string, name: string) {
  await callShell('update-blueprint', { blueprintId, name });
  // `fetchBlueprints` catches its own errors, so this promise rejects only if the renaming itself
  // fails.
  await fetchBlueprints();
}

export async function deleteBlueprint(blueprintId: string) {
  await callShell('delete-blueprint', { blueprintId });
  // Reached only once the shell has deleted it, so after an error the blueprint stays listed.
  setState({ blueprints: without(blueprintId) });
}
