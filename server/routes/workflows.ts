/*
 * Serves saved workflows over HTTP: saving, listing, loading, deleting, changing the cover and
 * granting access to another account. Each route first runs signedIn, which puts the normalized
 * account into response.locals or ends the request with 401. The handlers then call the workflow
 * store or list. Those for a single document pass the outcome to answer, which turns a falsy one
 * into 404.
 */
import { type RequestHandler, type Response, Router } from 'express';
import { normalizeAccount } from '../services/library/workflow-accounts.ts';
import { listRecentWorkflows, listWorkflows } from '../services/library/workflow-list.ts';
import {
  deleteWorkflowById,
  getWorkflowById,
  grantWorkflowAccess,
  type SanitizeNodes,
  saveWorkflow,
  updateWorkflowCover,
} from '../services/library/workflow-store.ts';
import { loggingFailures, type OneDocument } from './logged-failures.ts';
import { wholeNumber } from './whole-number.ts';

interface Dependencies {
  workflowsDir: string;
  sanitizeNodes: SanitizeNodes;
}

export function workflowRoutes({ workflowsDir, sanitizeNodes }: Dependencies) {
  const routes = Router();
  routes.post(
    '/',
    signedIn,
    loggingFailures(
      'Save workflow error:',
      ({ body: { account, ...workflow } }, response) => {
        // The account has been split off above, so it reaches the store as its own argument and
        // not as part of the workflow.
        response.json(saveWorkflow(workflowsDir, workflow, sanitizeNodes, account));
      },
      { ownStatus: true },
    ),
  );
  routes.get(
    '/',
    signedIn,
    loggingFailures('List workflows error:', async (_request, response) => {
      response.json(await listWorkflows(workflowsDir, response.locals.account));
    }),
  );
  // Must come before the routes with an id, which would read "recent" as one.
  routes.get(
    '/recent',
    signedIn,
    loggingFailures('List recent workflows error:', async ({ query }, response) => {
      // A limit that is missing, unreadable or 0 becomes 10, since wholeNumber gives 0 for all
      // three.
      const limit = wholeNumber(query.limit) || 10;
      // An offset of -5 is raised to 0, the start of the list.
      const offset = Math.max(0, wholeNumber(query.offset));
      const { account } = response.locals;
      response.json(await listRecentWorkflows(workflowsDir, limit, offset, account));
    }),
  );
  routes.get(
    '/:id',
    signedIn,
    loggingFailures<OneDocument>(
      'Load workflow error:',
      ({ params }, response) => {
        answer(response, getWorkflowById(workflowsDir, params.id, response.locals.account));
      },
      { ownStatus: true },
    ),
  );
  routes.delete(
    '/:id',
    signedIn,
    loggingFailures<OneDocument>('Delete workflow error:', ({ params }, response) => {
      const { found } = deleteWorkflowById(workflowsDir, params.id, response.locals.account);
      // When found is false, the whole expression is false, and answer sends 404 instead of the
      // success object.
      answer(response, found && { success: true });
    }),
  );
  routes.put(
    '/:id/cover',
    signedIn,
    loggingFailures<OneDocument>('Update cover error:', ({ params, body }, response) => {
      const { account, coverUrl } = body;
      const { found } = updateWorkflowCover(workflowsDir, params.id, coverUrl, account);
      answer(response, found && { success: true, coverUrl });
    }),
  );
  routes.post(
    '/:id/move',
    signedIn,
    loggingFailures<OneDocument>('Move workflow error:', ({ params, body }, response) => {
      const { account, targetAccount } = body;
      const { found } = grantWorkflowAccess(workflowsDir, params.id, account, targetAccount);
      // Only one flag comes back for both ids, so the message names both possible causes.
      answer(response, found && { success: true }, 'Workflow or account not found');
    }),
  );
  return routes;
}

/**
 * Reads the account that the request is made for: POST and PUT requests have it in the body, others
 * in the query.
 */
const signedIn: RequestHandler = ({ method, body, query }, response, next) => {
  // A DELETE counts among the others here, so its account has to come from accountId and
  // accountEmail in the query.
  const inBody = method === 'POST' || method === 'PUT';
  const { accountId: id, accountEmail: email } = query;
  response.locals.account = normalizeAccount(inBody ? body?.account : { id, email });
  // The route's own handler runs only through next(), so without an account nothing is read or
  // changed.
  if (response.locals.account) next();
  else response.status(401).json({ error: 'Sign in to access projects' });
};

/**
 * Takes any falsy value as not found, which lets callers pass `found && result` directly.
 */
function answer(response: Response, found: unknown, missing = 'Workflow not found') {
  if (found) response.json(found);
  else response.status(404).json({ error: missing });
}
