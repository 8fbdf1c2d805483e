/*
 * Answers requests about projects, their drafts and queues, and blueprints by calling the stores
 * on disk. Project requests work for the signed-in account, and activeAccount ends them with
 * AUTH_REQUIRED if there is none; blueprint requests ask for no account. Drafts and queues are
 * addressed by the pair of account and project that draftOf builds. Where a store reports
 * undefined or found as false, the handler throws a NOT_FOUND failure. Order matters in two
 * places: a save precedes the removal of the draft changes it covers, and a deletion precedes the
 * clearing of what belonged to the project.
 */
import { join } from 'node:path';
import { Failure, messageOf } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import { isOpening } from '../../shared/opening.ts';
import {
  createBlueprint,
  deleteBlueprintById,
  getBlueprintById,
  listBlueprints,
  updateBlueprintById,
} from '../services/library/blueprint-store.ts';
import type { DraftStore } from '../services/library/draft-store.ts';
import { hasWorkflowAccess } from '../services/library/workflow-access.ts';
import { listWorkflowAccounts } from '../services/library/workflow-accounts.ts';
import { deleteWorkflowWorkspace } from '../services/library/workflow-docs.ts';
import { listRecentWorkflows, listWorkflows } from '../services/library/workflow-list.ts';
import {
  deleteWorkflowById,
  getWorkflowById,
  grantWorkflowAccess,
  type SanitizeNodes,
  saveWorkflow,
  updateWorkflowCover,
} from '../services/library/workflow-store.ts';

interface Dependencies {
  libraryDir: string;
  drafts: DraftStore;
  sanitizeNodes: SanitizeNodes;
  getActiveAccount: () => ProjectAccount | undefined;
}

/** The handlers for projects, which belong to an account, and blueprints, which all accounts share. */
export function createWorkflowBlueprintIpcHandlers({
  libraryDir,
  drafts,
  sanitizeNodes,
  getActiveAccount,
}: Dependencies) {
  const workflowsDir = join(libraryDir, 'workflows');
  const blueprintsDir = join(libraryDir, 'blueprints');

  function activeAccount() {
    const account = getActiveAccount();
    if (account?.id) return account;
    throw new Failure('Sign in to access projects', { code: 'AUTH_REQUIRED', statusCode: 401 });
  }

  // The default calls activeAccount only when accountId is undefined. Requests that append a draft
  // or write a queue can name the account, which keeps their data with it even if another one has
  // signed in meanwhile.
  const draftOf = (workflowId: string, accountId = activeAccount().id) => ({
    accountId,
    workflowId,
  });

  return {
    'save-workflow'(workflow) {
      const result = saveWorkflow(workflowsDir, workflow, sanitizeNodes, activeAccount());
      const { opening } = workflow;
      // Comes after the save, so that the draft keeps its changes if saving throws. With an
      // opening at version 1 and changes 1 and 2 in the draft, change 2 survives. The id is taken
      // from the result, since a new project can be sent without one.
      if (isOpening(opening))
        drafts.removeSavedChanges(draftOf(result.id), opening, result.revision);
      return result;
    },

    'append-draft'({ workflowId, accountId, ...change }) {
      drafts.append(draftOf(workflowId, accountId), change);
      return { success: true };
    },

    'read-draft': ({ workflowId }) => drafts.read(draftOf(workflowId)),

    'unsaved-canvases': () => drafts.readUnsaved(activeAccount().id),

    'discard-draft'({ workflowId }) {
      drafts.discard(draftOf(workflowId));
      return { success: true };
    },

    'keep-queue'({ workflowId, accountId, queue }) {
      drafts.keepQueue(draftOf(workflowId, accountId), queue);
      return { success: true };
    },

    'change-queue'({ workflowId, accountId, ...changes }) {
      drafts.changeQueue(draftOf(workflowId, accountId), changes);
      return { success: true };
    },

    'read-queue': ({ workflowId }) => drafts.readQueue(draftOf(workflowId)),

    async 'waiting-queues'() {
      const projects = await listWorkflows(workflowsDir, activeAccount());
      // Returning an empty list makes flatMap drop the project. A damaged one counts as 0 without
      // a look at its queue, so it is left out like one with nothing waiting.
      return projects.flatMap(({ id: workflowId, title, isDamaged }) => {
        const count = isDamaged ? 0 : drafts.countWaiting(draftOf(workflowId));
        return count > 0 ? { workflowId, title, count } : [];
      });
    },

    'get-workflow': ({ workflowId }) =>
      getWorkflowById(workflowsDir, workflowId, activeAccount()) ?? notFound('Workflow'),

    'recent-workflows': ({ limit, offset }) =>
      listRecentWorkflows(workflowsDir, limit, offset, activeAccount()),

    'workflow-accounts'({ workflowId }) {
      const workflow =
        getWorkflowById(workflowsDir, workflowId, activeAccount()) ?? notFound('Workflow');
      // Offers only accounts that lack access, so those that the project was already shared with
      // don't appear again.
      return listWorkflowAccounts(workflowsDir).filter(
        (account) => !hasWorkflowAccess(workflow, account),
      );
    },

    'move-workflow'({ workflowId, targetAccountId }) {
      // Looked up first, so that an unknown target ends the request before access is granted.
      const target = listWorkflowAccounts(workflowsDir).find(({ id }) => id === targetAccountId);
      if (!target) throw missing('Account not found on this device');
      const { found } = grantWorkflowAccess(workflowsDir, workflowId, activeAccount(), target);
      return found ? { success: true } : notFound('Workflow');
    },

    async 'delete-workflow'({ workflowId }) {
      const { found } = deleteWorkflowById(workflowsDir, workflowId, activeAccount());
      // This throws, so nothing below runs for a project that wasn't found for this account, and
      // no draft or queue is cleared.
      if (!found) notFound('Workflow');
      drafts.discard(draftOf(workflowId));
      // Null in place of a queue removes the kept one.
      drafts.keepQueue(draftOf(workflowId), null);
      // Comes last and may fail: the project is already gone, so documents that stay behind are
      // only logged and the answer is still success.
      await deleteWorkflowWorkspace(libraryDir, workflowId).catch((error) => {
        console.warn('[Library] Documents of a deleted project stay behind:', messageOf(error));
      });
      return { success: true };
    },

    'set-cover'({ workflowId, coverUrl }) {
      const { found } = updateWorkflowCover(workflowsDir, workflowId, coverUrl, activeAccount());
      return found ? { success: true, coverUrl } : notFound('Workflow');
    },

    'list-blueprints': () => listBlueprints(blueprintsDir),

    'create-blueprint': (blueprint) => createBlueprint(blueprintsDir, blueprint, sanitizeNodes),

    'get-blueprint': ({ blueprintId }) =>
      getBlueprintById(blueprintsDir, blueprintId) ?? notFound('Blueprint'),

    'update-blueprint'({ blueprintId, ...patch }) {
      const result = updateBlueprintById(blueprintsDir, blueprintId, patch, sanitizeNodes);
      return result.found ? result.blueprint : notFound('Blueprint');
    },

    'delete-blueprint': ({ blueprintId }) =>
      deleteBlueprintById(blueprintsDir, blueprintId).found
        ? { success: true }
        : notFound('Blueprint'),
  } satisfies Partial<Handlers>;
}

const missing = (message: string) => new Failure(message, { code: 'NOT_FOUND' });

/**
 * The return type never tells TypeScript that no value comes back, so a lookup followed by ?? and
 * this call is no longer possibly undefined.
 */
function notFound(what: 'Workflow' | 'Blueprint'): never {
  throw missing(`${what} not found`);
}
