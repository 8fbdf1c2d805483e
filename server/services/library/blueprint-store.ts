/*
 * Keeps each blueprint as a JSON file named by its id. Functions that take an id first turn it
 * into a path, so an id that would lead out of the folder is turned away before a file is touched.
 * Changes then run under the folder lock, and creating and updating both end in the same write
 * step, which counts nodes and groups afresh. Listing uses cached summaries instead of reading
 * unchanged files again.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { Failure } from '../../../shared/failure.ts';
import { listOf, stringOf, timeTextOf } from '../../../shared/fields.ts';
import type {
  BlueprintDocument,
  BlueprintSummary,
  StoredDocument,
} from '../../../shared/library-documents.ts';
import { readBeforeReplacing, withFolderLock, writeJson } from '../../utils/files.ts';
import {
  byUpdate,
  documentPath,
  readNamedDocument,
  summarizeDocuments,
} from './document-folder.ts';
import type { SanitizeNodes } from './workflow-store.ts';

export type { BlueprintDocument, BlueprintSummary };

const now = () => new Date().toISOString();
/**
 * Gives 0 for anything but an array, so a document with a missing or malformed list can still be
 * listed.
 */
const lengthOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);

/** Saves a new blueprint, or replaces the one with the same id. */
export function createBlueprint(
  blueprintsDir: string,
  inputBlueprint: StoredDocument,
  sanitizeNodes: SanitizeNodes,
): BlueprintDocument {
  const { name } = inputBlueprint;
  if (typeof name !== 'string' || !name) {
    throw new Failure('Blueprint name is required', { statusCode: 400 });
  }
  // An empty id also gets a random one, because it is falsy.
  const id = inputBlueprint.id || randomUUID();
  const path = documentPath(blueprintsDir, id);
  if (!path) throw new Failure('Invalid blueprint ID', { statusCode: 400 });
  return withFolderLock(blueprintsDir, () => {
    // Has to come before the write: if the present file is damaged, its content is set aside in a
    // copy instead of being lost.
    readBeforeReplacing(path, readNamedDocument);
    const updatedAt = now();
    // Fields after the spread win over the input. Without a createdAt in the input, both times are
    // equal, even when an earlier blueprint is replaced.
    return write(path, {
      ...inputBlueprint,
      id,
      createdAt: inputBlueprint.createdAt || updatedAt,
      updatedAt,
      nodes: sanitizeNodes(inputBlueprint.nodes ?? []),
      groups: listOf(inputBlueprint.groups),
    });
  });
}

/**
 * The counts follow the spread, so sent ones never last: one node with a nodeCount of 9 is stored
 * as 1.
 */
function write(path: string, blueprint: StoredDocument) {
  const counted = {
    ...blueprint,
    nodeCount: lengthOf(blueprint.nodes),
    groupCount: lengthOf(blueprint.groups),
  };
  writeJson(path, counted);
  return counted as unknown as BlueprintDocument;
}

export async function listBlueprints(blueprintsDir: string): Promise<BlueprintSummary[]> {
  // Raise the 3 whenever toBlueprintSummary changes, or unchanged files keep their old cached
  // summaries.
  const blueprints = await summarizeDocuments(blueprintsDir, 3, toBlueprintSummary);
  return blueprints.map(({ summary }) => summary).sort(byUpdate);
}

function toBlueprintSummary(blueprint: StoredDocument): BlueprintSummary {
  return {
    id: blueprint.id as string,
    name: stringOf(blueprint.name) ?? '',
    description: stringOf(blueprint.description),
    coverUrl: stringOf(blueprint.coverUrl),
    sourceGroupLabel: stringOf(blueprint.sourceGroupLabel),
    createdAt: timeTextOf(blueprint.createdAt),
    updatedAt: timeTextOf(blueprint.updatedAt),
    nodeCount: lengthOf(blueprint.nodes),
    groupCount: lengthOf(blueprint.groups),
  };
}

export function getBlueprintById(
  blueprintsDir: string,
  blueprintId: unknown,
): BlueprintDocument | undefined {
  // An invalid id and a missing file both give undefined, while a damaged file throws.
  const path = documentPath(blueprintsDir, blueprintId);
  return path === undefined
    ? undefined
    : (readNamedDocument(path) as BlueprintDocument | undefined);
}

export function updateBlueprintById(
  blueprintsDir: string,
  blueprintId: unknown,
  patch: StoredDocument,
  sanitizeNodes: SanitizeNodes,
): { found: false } | { found: true; blueprint: BlueprintDocument } {
  const path = documentPath(blueprintsDir, blueprintId);
  if (!path) return { found: false };
  // Reading and writing share one lock, so that no other change made under it can fall between
  // them and be lost.
  return withFolderLock(blueprintsDir, () => {
    const stored = readNamedDocument(path);
    if (!stored) return { found: false };
    // Without this filter, an undefined value would overwrite the stored one and vanish from the
    // JSON. A null is kept as a change.
    const changes = Object.fromEntries(
      Object.entries(patch).filter(([, value]) => value !== undefined),
    );
    if ('nodes' in changes) changes.nodes = sanitizeNodes(changes.nodes);
    if ('groups' in changes) changes.groups = listOf(changes.groups);
    // The id comes after the changes, so a patch can't make the content disagree with the file
    // name.
    const blueprint = { ...stored, ...changes, id: stored.id, updatedAt: now() };
    return { found: true, blueprint: write(path, blueprint) };
  });
}

export function deleteBlueprintById(blueprintsDir: string, blueprintId: unknown) {
  const path = documentPath(blueprintsDir, blueprintId);
  if (!path) return { found: false };
  return withFolderLock(blueprintsDir, () => {
    // Check only that the file exists, so that a damaged blueprint can be deleted too.
    const found = existsSync(path);
    if (found) rmSync(path);
    return { found };
  });
}
