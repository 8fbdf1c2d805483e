import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { Failure, messageOf } from '../../shared/failure.ts';
import type {
  ProjectAccount,
  RememberedAccount,
  StoredDocument,
  WorkflowDocument,
  WorkflowSaveResult,
  WorkflowSummary,
} from '../../shared/library-documents.ts';
import {
  byUpdate,
  documentPath,
  readDocument,
  summarizeDocuments,
} from '../utils/document-folder.ts';
import {
  DamagedFile,
  readBeforeReplacing,
  readJson,
  withFolderLock,
  writeJson,
} from '../utils/files.ts';

export type { ProjectAccount, RememberedAccount };

/** Moves inline media out of the nodes and settles their statuses before they are written. */
export type SanitizeNodes = (nodes: unknown) => unknown;

const now = () => new Date().toISOString();
const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** The account with all its fields as trimmed text, or nothing when it has no id. */
export function normalizeAccount(account: unknown): ProjectAccount | undefined {
  const { id, email, displayName, photoURL } = (account ?? {}) as Record<string, unknown>;
  const normalized = {
    id: trimmed(id),
    email: trimmed(email),
    displayName: trimmed(displayName),
    photoURL: trimmed(photoURL),
  };
  return normalized.id ? normalized : undefined;
}

export function saveWorkflow(
  workflowsDir: string,
  inputWorkflow: StoredDocument,
  sanitizeNodes: SanitizeNodes,
  account: unknown,
): WorkflowSaveResult {
  const { expectedRevision, ...sent } = inputWorkflow;
  const saver = normalizeAccount(account);
  if (!saver) {
    throw new Failure('Sign in to access projects', { code: 'AUTH_REQUIRED', statusCode: 401 });
  }
  const id = sent.id || randomUUID();
  const path = documentPath(workflowsDir, id);
  if (!path) throw new Failure('Invalid project ID', { code: 'VALIDATION_ERROR', statusCode: 400 });

  return withFolderLock(workflowsDir, () => {
    const stored = readBeforeReplacing(path, readDocument);
    if (stored) refuseStaleSave(stored, expectedRevision, saver);

    const updatedAt = now();
    const workflow = {
      ...(stored && fieldsToKeep(stored)),
      ...sent,
      id: id as string,
      createdAt: sent.createdAt || stored?.createdAt || updatedAt,
      updatedAt,
      revision: revisionOf(stored) + 1,
      ...(stored?.coverUrl ? { coverUrl: stored.coverUrl } : {}),
      ...ownershipOf(stored, saver),
    };
    if (Array.isArray(sent.nodes)) Object.assign(workflow, { nodes: sanitizeNodes(sent.nodes) });
    writeJson(path, workflow);
    return { success: true, id: workflow.id, revision: workflow.revision, updatedAt };
  });
}

function refuseStaleSave(stored: StoredDocument, expected: unknown, saver: ProjectAccount) {
  const conflict = { code: 'WORKFLOW_CONFLICT', statusCode: 409 };
  if (!Number.isInteger(expected)) {
    throw new Failure(
      'Workflow revision is required before saving. Reload and try again.',
      conflict,
    );
  }
  if (expected !== revisionOf(stored)) {
    throw new Failure('Workflow changed in another window. Reload before saving.', conflict);
  }
  if (stored.ownerId && !hasWorkflowAccess(stored, saver)) {
    throw new Failure('Workflow not found', { code: 'NOT_FOUND', statusCode: 404 });
  }
}

const revisionOf = (stored?: StoredDocument) =>
  Number.isInteger(stored?.revision) ? (stored?.revision as number) : 0;

/** All but what the canvas sends whole: a newer version may have stored fields unknown to this one. */
function fieldsToKeep({
  title,
  nodes,
  groups,
  viewport,
  nextCalloutNumber,
  calloutSuffixCursor,
  ...others
}: StoredDocument) {
  return others;
}

const ownershipOf = (stored: StoredDocument | undefined, saver: ProjectAccount) =>
  stored?.ownerId
    ? {
        ownerId: stored.ownerId,
        ownerEmail: stored.ownerEmail,
        accessAccountIds: stored.accessAccountIds ?? [],
      }
    : { ownerId: saver.id, ownerEmail: saver.email, accessAccountIds: [] };

/** Every project that the account may open, the newest first. Ownerless ones become its own. */
export async function listWorkflows(
  workflowsDir: string,
  account: unknown,
): Promise<WorkflowSummary[]> {
  const reader = normalizeAccount(account);
  if (!reader) return [];
  const found: WorkflowSummary[] = [];
  for (const { path, summary: entry } of await summarizeDocuments(workflowsDir, 1, toListEntry)) {
    if (entry.ownerId) {
      if (hasWorkflowAccess(entry, reader)) found.push(entry.summary);
      continue;
    }
    try {
      const claimed = openWorkflow(path, reader);
      if (claimed) found.push(toWorkflowSummary(claimed));
    } catch (error) {
      console.warn(`[Library] A project found no owner: ${messageOf(error)}`);
      found.push(entry.summary);
    }
    await setImmediate();
  }
  return found.sort(byUpdate);
}

export const listRecentWorkflows = async (
  workflowsDir: string,
  limit = 10,
  offset = 0,
  account?: unknown,
) => (await listWorkflows(workflowsDir, account)).slice(offset, offset + Math.max(0, limit));

const toListEntry = (workflow: StoredDocument) => ({
  ownerId: workflow.ownerId,
  accessAccountIds: workflow.accessAccountIds,
  summary: toWorkflowSummary(workflow),
});

function toWorkflowSummary(workflow: StoredDocument): WorkflowSummary {
  const { id, title, createdAt, updatedAt, coverUrl } = workflow as Partial<WorkflowDocument>;
  const nodes = Array.isArray(workflow.nodes) ? workflow.nodes : [];
  const imageUrls = getWorkflowImageUrls(nodes);
  return {
    id: id as string,
    title,
    createdAt,
    updatedAt,
    coverUrl,
    nodeCount: nodes.length,
    imageUrls,
  };
}

const MOST_SUMMARY_IMAGES = 2;

function getWorkflowImageUrls(nodes: unknown[]) {
  const found = new Set<string>();
  for (const node of nodes as (StoredDocument | null)[]) {
    if (node?.type !== 'Image') continue;
    const results = Array.isArray(node.resultUrls) ? node.resultUrls : [];
    for (const url of [...results, node.resultUrl]) {
      if (typeof url === 'string' && url) found.add(url);
      if (found.size === MOST_SUMMARY_IMAGES) return [...found];
    }
  }
  return [...found];
}

export function getWorkflowById(
  workflowsDir: string,
  workflowId: unknown,
  account: unknown,
): WorkflowDocument | undefined {
  const path = documentPath(workflowsDir, workflowId);
  const reader = normalizeAccount(account);
  return path && reader ? (openWorkflow(path, reader) as WorkflowDocument) : undefined;
}

/** The project, if the account may open it. One without an owner becomes the account's own. */
function openWorkflow(path: string, account: ProjectAccount): StoredDocument | undefined {
  let workflow = readDocument(path);
  if (workflow && !workflow.ownerId) workflow = claimLegacyWorkflow(path, account);
  return workflow && hasWorkflowAccess(workflow, account) ? workflow : undefined;
}

const claimLegacyWorkflow = (path: string, { id, email }: ProjectAccount) =>
  withFolderLock(dirname(path), () => {
    const workflow = readDocument(path);
    if (!workflow || workflow.ownerId) return workflow;
    const claimed = { ...workflow, ownerId: id, ownerEmail: email };
    writeJson(path, claimed);
    return claimed;
  });

/** Whether the account owns the project or has been given access to it. */
export function hasWorkflowAccess(workflow: StoredDocument, account: unknown): boolean {
  const id = normalizeAccount(account)?.id;
  if (!id) return false;
  const { ownerId, accessAccountIds } = workflow;
  return ownerId === id || (Array.isArray(accessAccountIds) && accessAccountIds.includes(id));
}

/** Runs a change of a project that the account may open; `found` tells whether there is one. */
function changeWorkflow(
  workflowsDir: string,
  workflowId: unknown,
  account: unknown,
  change: (path: string, workflow: StoredDocument) => void,
) {
  const path = documentPath(workflowsDir, workflowId);
  const actor = normalizeAccount(account);
  if (!path || !actor) return { found: false };
  return withFolderLock(workflowsDir, () => {
    const workflow = openWorkflow(path, actor);
    if (workflow) change(path, workflow);
    return { found: workflow !== undefined };
  });
}

export const deleteWorkflowById = (workflowsDir: string, workflowId: unknown, account: unknown) =>
  changeWorkflow(workflowsDir, workflowId, account, (path) => rmSync(path));

export function updateWorkflowCover(
  workflowsDir: string,
  workflowId: unknown,
  coverUrl: unknown,
  account: unknown,
): { found: boolean; coverUrl?: unknown } {
  const { found } = changeWorkflow(workflowsDir, workflowId, account, (path, workflow) =>
    writeJson(path, { ...workflow, coverUrl }),
  );
  return found ? { found, coverUrl } : { found };
}

/** Shares a project: the target may open it from now on, next to those who could before. */
export function grantWorkflowAccess(
  workflowsDir: string,
  workflowId: unknown,
  account: unknown,
  targetAccount: unknown,
) {
  const target = normalizeAccount(targetAccount);
  if (!target) return { found: false };
  return changeWorkflow(workflowsDir, workflowId, account, (path, workflow) => {
    const stored = Array.isArray(workflow.accessAccountIds) ? workflow.accessAccountIds : [];
    const accounts = new Set([...stored, target.id]);
    accounts.delete(workflow.ownerId);
    writeJson(path, { ...workflow, accessAccountIds: [...accounts], updatedAt: now() });
  });
}

/** Puts the account at the head of the library's account registry, beside the workflows folder. */
export function rememberWorkflowAccount(
  workflowsDir: string,
  account: unknown,
): RememberedAccount | undefined {
  const normalized = normalizeAccount(account);
  if (!normalized) return undefined;
  const registry = registryOf(workflowsDir);
  return withFolderLock(dirname(registry), () => {
    const known = readBeforeReplacing(registry, readRegistry) ?? [];
    const entry = { ...normalized, lastSeenAt: now() };
    writeJson(registry, [entry, ...known.filter(({ id }) => id !== entry.id)]);
    return entry;
  });
}

/** The accounts seen on this device, the most recent first. */
export function listWorkflowAccounts(workflowsDir: string): RememberedAccount[] {
  try {
    return readRegistry(registryOf(workflowsDir));
  } catch (error) {
    if (error instanceof DamagedFile) return [];
    throw error;
  }
}

const registryOf = (workflowsDir: string) => join(dirname(workflowsDir), 'accounts.json');

function readRegistry(registry: string): RememberedAccount[] {
  const entries = readJson(registry) ?? [];
  if (!Array.isArray(entries)) throw new DamagedFile(`${registry} is damaged: it holds no list`);
  return entries.filter((entry) => typeof entry?.id === 'string' && entry.id !== '');
}
