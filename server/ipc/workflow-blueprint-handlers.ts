import { join } from 'node:path';
import { Failure, messageOf } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import {
  createBlueprint,
  deleteBlueprintById,
  getBlueprintById,
  listBlueprints,
  updateBlueprintById,
} from '../services/blueprint-store.ts';
import type { DraftStore } from '../services/draft-store.ts';
import { deleteWorkflowWorkspace } from '../services/workflow-docs.ts';
import {
  deleteWorkflowById,
  getWorkflowById,
  grantWorkflowAccess,
  hasWorkflowAccess,
  listRecentWorkflows,
  listWorkflowAccounts,
  type SanitizeNodes,
  saveWorkflow,
  updateWorkflowCover,
} from '../services/workflow-store.ts';

interface Dependencies {
  libraryDir: string;
  drafts: DraftStore;
  sanitizeNodes: SanitizeNodes;
  getActiveAccount: () => ProjectAccount | undefined;
}

/** Projects, for the account that is signed in, and blueprints, for everybody on this device. */
export function createWorkflowBlueprintIpcHandlers({
  libraryDir,
  drafts,
  sanitizeNodes,
  getActiveAccount,
}: Dependencies): Handlers {
  const workflowsDir = join(libraryDir, 'workflows');
  const blueprintsDir = join(libraryDir, 'blueprints');

  function activeAccount() {
    const account = getActiveAccount();
    if (account?.id) return account;
    throw new Failure('Sign in to access projects', { code: 'AUTH_REQUIRED', statusCode: 401 });
  }

  return {
    'save-workflow'({ draftVersion, ...workflow }) {
      const account = activeAccount();
      const result = saveWorkflow(workflowsDir, workflow, sanitizeNodes, account);
      if (typeof draftVersion === 'number') {
        const workflowId = typeof workflow.id === 'string' ? workflow.id : undefined;
        const savedAs = { accountId: account.id, workflowId: result.id };
        drafts.settle({ accountId: account.id, workflowId }, savedAs, draftVersion);
      }
      return result;
    },

    'append-draft'({ workflowId, version, draft }) {
      drafts.append({ accountId: activeAccount().id, workflowId }, version, draft);
      return { success: true };
    },

    'read-draft': ({ workflowId }) => drafts.read({ accountId: activeAccount().id, workflowId }),

    'discard-draft'({ workflowId }) {
      drafts.discard({ accountId: activeAccount().id, workflowId });
      return { success: true };
    },

    'keep-queue'({ workflowId, queue }) {
      drafts.keepQueue({ accountId: activeAccount().id, workflowId }, queue);
      return { success: true };
    },

    'read-queue': ({ workflowId }) =>
      drafts.readQueue({ accountId: activeAccount().id, workflowId }),

    'get-workflow': ({ workflowId }) =>
      getWorkflowById(workflowsDir, workflowId, activeAccount()) ?? notFound('Workflow'),

    'recent-workflows': ({ limit, offset }) =>
      listRecentWorkflows(workflowsDir, limit, offset, activeAccount()),

    'workflow-accounts'({ workflowId }) {
      const workflow =
        getWorkflowById(workflowsDir, workflowId, activeAccount()) ?? notFound('Workflow');
      return listWorkflowAccounts(workflowsDir).filter(
        (account) => !hasWorkflowAccess(workflow, account),
      );
    },

    'move-workflow'({ workflowId, targetAccountId }) {
      const target = listWorkflowAccounts(workflowsDir).find(({ id }) => id === targetAccountId);
      if (!target) throw missing('Account not found on this device');
      const { found } = grantWorkflowAccess(workflowsDir, workflowId, activeAccount(), target);
      return found ? { success: true } : notFound('Workflow');
    },

    async 'delete-workflow'({ workflowId }) {
      const { found } = deleteWorkflowById(workflowsDir, workflowId, activeAccount());
      if (!found) notFound('Workflow');
      const key = { accountId: activeAccount().id, workflowId };
      drafts.discard(key);
      drafts.keepQueue(key, null);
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
  };
}

const missing = (message: string) => new Failure(message, { code: 'NOT_FOUND' });

function notFound(what: 'Workflow' | 'Blueprint'): never {
  throw missing(`${what} not found`);
}
