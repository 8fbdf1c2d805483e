/*
 * Handles the page's requests about projects by splitting them between the backend and the
 * browser's own storage. Workflows, covers and moves go through `askBackend` together with the
 * current account, while drafts and queues stay in this browser. Some handlers join the two: a
 * save or deletion clears local data only after the backend has answered, and the waiting queues
 * are counted locally for projects the backend lists. Failures are thrown to the caller, some with
 * a code or message it can recognise.
 */
import type { CanvasDraft } from '../../../shared/draft.ts';
import { Failure } from '../../../shared/failure.ts';
import type {
  StoredDocument,
  WorkflowDocument,
  WorkflowSaveResult,
  WorkflowSummary,
} from '../../../shared/library-documents.ts';
import { isOpening } from '../../../shared/opening.ts';
import { browserAccount } from './account.ts';
import { askBackend } from './ask-backend.ts';
import type { BrowserHandlers } from './browser-handlers.ts';
import {
  appendDraft,
  discardDraft,
  forgetProject,
  readDraft,
  readUnsavedDrafts,
  removeSavedDraft,
} from './drafts.ts';
import { countWaiting, readQueue, storeQueue } from './queues.ts';

const pathOf = (workflowId: string) => `/api/workflows/${encodeURIComponent(workflowId)}`;

/** Adds the account to the address of requests without a body. */
function asAccount(path: string, query: Record<string, unknown> = {}) {
  const account = browserAccount().current();
  // Spreading a missing account adds nothing, so a signed-out page asking for `{ limit: 10,
  // offset: 0 }` gets `?limit=10&offset=0`. `URLSearchParams` turns the numbers into text.
  const named = {
    ...query,
    ...(account && { accountId: account.id, accountEmail: account.email }),
  };
  return `${path}?${new URLSearchParams(named as Record<string, string>)}`;
}

export const projectHandlers = {
  async 'save-workflow'(workflow) {
    // Read once before the request, so the draft is removed for the account that saved, even if
    // another one signs in meanwhile.
    const account = browserAccount().current();
    const saved = await askBackend<WorkflowSaveResult>('/api/workflows', {
      body: { ...workflow, account },
      fallback: 'Failed to save workflow',
    });
    // The workflow's type doesn't declare `opening`, so it is checked at run time. Without a valid
    // one, the draft is left alone.
    const { opening } = workflow as { opening?: unknown };
    if (isOpening(opening)) {
      removeSavedDraft(saved.id, opening, saved.revision, account?.id);
    }
    return saved;
  },

  'get-workflow': ({ workflowId }) =>
    askBackend<WorkflowDocument>(asAccount(pathOf(workflowId)), {
      fallback: 'Failed to load workflow',
    }).catch((error) => {
      // Adds the code to the same error object, which keeps its message and stack. Other failures
      // pass unchanged.
      throw error.statusCode === 404 ? Object.assign(error, { code: 'NOT_FOUND' }) : error;
    }),

  'get-public-workflow': ({ workflowId }) =>
    askBackend<StoredDocument>(`/api/public-workflows/${encodeURIComponent(workflowId)}`, {
      fallback: 'Failed to load public workflow',
    }).catch((error) => {
      // A backend without public workflows answers with its start page instead of JSON.
      throw error instanceof SyntaxError ? new Failure('Workflow not found') : error;
    }),

  'recent-workflows': ({ limit = 10, offset = 0 }) =>
    askBackend(asAccount('/api/workflows/recent', { limit, offset }), {
      fallback: 'Failed to load recent workflows',
    }),

  async 'delete-workflow'({ workflowId }) {
    await askBackend(asAccount(pathOf(workflowId)), {
      method: 'DELETE',
      fallback: 'Failed to delete workflow',
    });
    // Reached only if the backend has deleted the project. After a failure, what this browser
    // keeps of it stays.
    forgetProject(workflowId);
    return { success: true };
  },

  'set-cover': ({ workflowId, coverUrl }) =>
    askBackend(`${pathOf(workflowId)}/cover`, {
      method: 'PUT',
      body: { coverUrl, account: browserAccount().current() },
      fallback: 'Failed to update workflow cover',
    }),

  async 'workflow-accounts'({ workflowId }) {
    const { ownerId, accessAccountIds = [] } = await askBackend<
      StoredDocument & { accessAccountIds?: unknown[] }
    >(asAccount(pathOf(workflowId)), { fallback: 'Failed to load project accounts' });
    const current = browserAccount().current();
    // Leaves the accounts known here that don't have the project yet: not the owner, the current
    // account or one with access. An account sharing the current email is left out too, even under
    // another id; one without an email is judged by its id alone.
    return browserAccount()
      .known()
      .filter(
        ({ id, email }) =>
          ![ownerId, current?.id, ...accessAccountIds].includes(id) &&
          (!email || email !== current?.email),
      );
  },

  'move-workflow'({ workflowId, targetAccountId }) {
    // Both functions are taken off the account object and called on their own, so they must not
    // depend on `this`.
    const { current, known } = browserAccount();
    // The caller gives only an id. The full account comes from those known in this browser, and an
    // unknown id fails before anything is sent.
    const targetAccount = known().find(({ id }) => id === targetAccountId);
    if (!targetAccount) throw new Failure('Account not found on this device');
    return askBackend(`${pathOf(workflowId)}/move`, {
      body: { account: current(), targetAccount },
      fallback: 'Failed to move workflow',
    });
  },

  'append-draft'({ draft, ...change }) {
    appendDraft({ ...change, draft: draft as CanvasDraft });
    return { success: true };
  },
  'read-draft': ({ workflowId }) => readDraft(workflowId),
  'unsaved-canvases': readUnsavedDrafts,
  'discard-draft'({ workflowId }) {
    discardDraft(workflowId);
    return { success: true };
  },

  // The browser's storage can only write a whole text, so the caller sends the whole queue.
  'change-queue'() {
    throw new Failure('The queue has to be given whole', { code: 'QUEUE_UNKNOWN' });
  },
  'keep-queue'({ workflowId, accountId, queue }) {
    storeQueue(workflowId, queue, accountId);
    return { success: true };
  },
  'read-queue': ({ workflowId }) => readQueue(workflowId),
  async 'waiting-queues'() {
    // Queues are stored per project in this browser, but the titles come from the backend. Only
    // the 100 projects it returns are looked at, so a queue of one beyond them isn't reported.
    const projects = await askBackend<WorkflowSummary[]>(
      asAccount('/api/workflows/recent', { limit: 100, offset: 0 }),
      { fallback: 'Failed to load recent workflows' },
    );
    // Projects with nothing waiting drop out: counts of 2, 0 and 1 leave the first and third, in
    // the backend's order.
    return projects
      .map(({ id: workflowId, title }) => ({ workflowId, title, count: countWaiting(workflowId) }))
      .filter(({ count }) => count > 0);
  },
} satisfies BrowserHandlers;
