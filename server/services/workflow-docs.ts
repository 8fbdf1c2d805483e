import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { Failure } from '../../shared/failure.ts';

/** Removes the documents that were attached to a project. */
export async function deleteWorkflowWorkspace(libraryDir: string, workflowId: string) {
  await rm(workspaceOf(libraryDir, workflowId), { recursive: true, force: true });
}

function workspaceOf(libraryDir: string, workflowId: string) {
  if (/^[\w-]{1,128}$/.test(workflowId)) return join(resolve(libraryDir), 'workspaces', workflowId);
  throw new Failure('Invalid project ID', { code: 'VALIDATION_ERROR', statusCode: 400 });
}
