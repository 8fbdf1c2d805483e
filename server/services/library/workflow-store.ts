import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { Failure, invalidRequest } from '../../../shared/failure.ts';
import type {
  ProjectAccount,
  StoredDocument,
  WorkflowDocument,
  WorkflowSaveResult,
} from '../../../shared/library-documents.ts';
import { isOpening, type Opening, openingThatSaved } from '../../../shared/opening.ts';
import { DamagedFile, readBeforeReplacing, withFolderLock, writeJson } from '../../utils/files.ts';
import { documentPath, readNamedDocument } from './document-folder.ts';
import { hasWorkflowAccess, openWorkflow } from './workflow-access.ts';
import { normalizeAccount } from './workflow-accounts.ts';
import { copyWorkflowDocuments } from './workflow-docs.ts';
import { readDamagedWorkflow } from './workflow-list.ts';

/** Moves the inline media of nodes into files and gives unfinished nodes a final status. */
export type SanitizeNodes = (nodes: unknown) => unknown;

const now = () => new Date().toISOString();

/**
 * Saves a project, unless it has changed since the sender opened it. The sender also names its
 * `opening`, so that its next save is accepted even if it never got the answer to this one. A new
 * project that is a `copyOf` another one gets its documents, too.
 */
export function saveWorkflow(
  workflowsDir: string,
  inputWorkflow: StoredDocument,
  sanitizeNodes: SanitizeNodes,
  account: unknown,
): WorkflowSaveResult {
  const { expectedRevision, expectedOpening, opening, copyOf, ...sent } = inputWorkflow;
  const sender = isOpening(opening) ? opening : undefined;
  const saver = normalizeAccount(account);
  if (!saver) {
    throw new Failure('Sign in to access projects', { code: 'AUTH_REQUIRED', statusCode: 401 });
  }
  const id = sent.id || randomUUID();
  const path = documentPath(workflowsDir, id);
  if (!path) throw invalidRequest('Invalid project ID');

  return withFolderLock(workflowsDir, () => {
    const stored = readBeforeReplacing(path, readNamedDocument);
    if (stored) {
      if (!isOwnNextSave(stored, sender, expectedRevision)) {
        refuseStaleSave(stored, expectedRevision, sender && { expectedOpening });
      }
      if (stored.ownerId && !hasWorkflowAccess(stored, saver)) {
        throw new Failure('Workflow not found', { code: 'NOT_FOUND', statusCode: 404 });
      }
    }

    const original = documentPath(workflowsDir, copyOf);
    if (!stored && original && hasWhatIsLeft(original, saver)) {
      copyWorkflowDocuments(dirname(workflowsDir), `${copyOf}`, `${id}`);
    }
    const updatedAt = now();
    const revision = revisionOf(stored) + 1;
    const ownership = ownershipOf(stored, saver);
    const workflow = {
      // The owner comes first in the file, where it can still be read if the end of the file is
      // lost.
      ...ownership,
      ...(stored && fieldsToKeep(stored)),
      ...sent,
      id: id as string,
      createdAt: sent.createdAt || stored?.createdAt || updatedAt,
      updatedAt,
      revision,
      ...(sender && { opening: { id: sender.id, version: sender.version, revision } }),
      ...(stored?.coverUrl ? { coverUrl: stored.coverUrl } : {}),
      ...ownership,
    };
    if (Array.isArray(sent.nodes)) Object.assign(workflow, { nodes: sanitizeNodes(sent.nodes) });
    writeJson(path, workflow);
    return { success: true, id: workflow.id, revision: workflow.revision, updatedAt };
  });
}

/**
 * Whether the project was last saved by the same opening, which may not have received the answer to
 * that save.
 */
function isOwnNextSave(stored: StoredDocument, sender: Opening | undefined, expected: unknown) {
  const last = openingThatSaved(stored);
  return (
    last !== undefined &&
    last.id === sender?.id &&
    last.version <= sender.version &&
    revisionOf(stored) >= Number(expected ?? 0)
  );
}

/**
 * Throws when the project has changed since the sender opened it. Two computers that share a folder
 * can both reach the same revision with different content, so the opening that saved it is compared
 * too, if the sender knows it.
 */
function refuseStaleSave(
  stored: StoredDocument,
  expected: unknown,
  sender?: { expectedOpening: unknown },
) {
  const conflict = { code: 'WORKFLOW_CONFLICT', statusCode: 409 };
  if (!Number.isInteger(expected)) {
    throw new Failure(
      'Workflow revision is required before saving. Reload and try again.',
      conflict,
    );
  }
  const isSameSave = !sender || openingThatSaved(stored)?.id === sender.expectedOpening;
  if (expected !== revisionOf(stored) || !isSameSave) {
    throw new Failure('Workflow changed in another window. Reload before saving.', conflict);
  }
}

const revisionOf = (stored?: StoredDocument) =>
  Number.isInteger(stored?.revision) ? (stored?.revision as number) : 0;

/**
 * The stored fields that the canvas doesn't send. A newer version may have added fields that this
 * one doesn't know.
 */
function fieldsToKeep({
  title,
  nodes,
  groups,
  viewport,
  nextCalloutNumber,
  calloutSuffixCursor,
  opening,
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

export function getWorkflowById(
  workflowsDir: string,
  workflowId: unknown,
  account: unknown,
): WorkflowDocument | undefined {
  const path = documentPath(workflowsDir, workflowId);
  const reader = normalizeAccount(account);
  return path && reader ? (openWorkflow(path, reader) as WorkflowDocument) : undefined;
}

/** Changes a project that the account may open. `found` is false when there is no such project. */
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

/**
 * Deletes a project. Nothing is written, so this also works on a full disk, and for a damaged
 * project.
 */
export function deleteWorkflowById(workflowsDir: string, workflowId: unknown, account: unknown) {
  const path = documentPath(workflowsDir, workflowId);
  const actor = normalizeAccount(account);
  if (!path || !actor) return { found: false };
  return withFolderLock(workflowsDir, () => {
    const found = hasWhatIsLeft(path, actor);
    if (found) rmSync(path);
    return { found };
  });
}

/** Whether there is a project that the account may open. It may be damaged. */
function hasWhatIsLeft(path: string, actor: ProjectAccount) {
  const workflow = readWhatIsLeft(path);
  return workflow !== undefined && (!workflow.ownerId || hasWorkflowAccess(workflow, actor));
}

function readWhatIsLeft(path: string): StoredDocument | undefined {
  try {
    return readNamedDocument(path);
  } catch (error) {
    if (error instanceof DamagedFile) return readDamagedWorkflow(path);
    throw error;
  }
}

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

/** Gives another account access to a project. */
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
