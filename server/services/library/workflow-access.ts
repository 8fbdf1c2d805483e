import { dirname } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import type { ProjectAccount, StoredDocument } from '../../../shared/library-documents.ts';
import { withFolderLock, writeJson } from '../../utils/files.ts';
import { readNamedDocument } from './document-folder.ts';
import { normalizeAccount } from './workflow-accounts.ts';

/**
 * Reads a project if the account may open it. A project without an owner then belongs to the
 * account.
 */
export function openWorkflow(path: string, account: ProjectAccount): StoredDocument | undefined {
  let workflow = readNamedDocument(path);
  if (workflow && !workflow.ownerId) workflow = claimLegacyWorkflow(path, account);
  return workflow && hasWorkflowAccess(workflow, account) ? workflow : undefined;
}

const claimLegacyWorkflow = (path: string, { id, email }: ProjectAccount) =>
  withFolderLock(dirname(path), () => {
    const workflow = readNamedDocument(path);
    if (!workflow || workflow.ownerId) return workflow;
    const claimed = { ...workflow, ownerId: id, ownerEmail: email };
    try {
      writeJson(path, claimed);
    } catch (error) {
      console.warn(`[Library] A project found no owner: ${messageOf(error)}`);
    }
    return claimed;
  });

/** Whether the account owns the project or has been given access to it. */
export function hasWorkflowAccess(workflow: StoredDocument, account: unknown): boolean {
  const id = normalizeAccount(account)?.id;
  if (!id) return false;
  const { ownerId, accessAccountIds } = workflow;
  return ownerId === id || (Array.isArray(accessAccountIds) && accessAccountIds.includes(id));
}
