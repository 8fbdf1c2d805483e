/*
 * Implements the project library by turning its calls into shell commands, while the last projects
 * and the queue come from their own modules. Results and failures of the shell go straight to the
 * caller.
 */
import { ownerOfWork } from '../backend/kept-for-account.ts';
import { loadQueue } from '../backend/queue-storage.ts';
import { callShell } from '../backend/shell.ts';
import { lastProjects } from './last-project.ts';
import type { ProjectLibrary } from './project-library.ts';

/** The library of the signed-in account, which the shell provides. */
export const shellLibrary: ProjectLibrary = {
  ...lastProjects,
  save: (workflow) => callShell('save-workflow', workflow),
  load: (workflowId) => callShell('get-workflow', { workflowId }),
  loadQueue,
  loadPublic: (workflowId) => callShell('get-public-workflow', { workflowId }),
  recent: (limit) => callShell('recent-workflows', { limit }),
  remove: (workflowId) => callShell('delete-workflow', { workflowId }),
  // The owner is read at the moment of the call, since a draft can still be written after its
  // session has ended. It comes last, so it replaces an `accountId` in the change.
  appendDraft: (change) => callShell('append-draft', { ...change, accountId: ownerOfWork() }),
  readDraft: (workflowId) => callShell('read-draft', { workflowId }),
  readUnsaved: () => callShell('unsaved-canvases'),
  discardDraft: (workflowId) => callShell('discard-draft', { workflowId }),
};
