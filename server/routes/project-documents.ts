/*
 * Takes an uploaded document, converts it to Markdown and saves that under a project, or deletes a
 * saved document by name. Both routes first establish the account from the query and that this
 * account can find the project, and only then touch documents. Refusals are thrown as failures
 * with a status, and loggingFailures wraps both handlers.
 */
import { join } from 'node:path';
import { Router, raw } from 'express';
import { Failure } from '../../shared/failure.ts';
import {
  convertDocumentToMarkdown,
  extensionOf,
  WORKFLOW_DOCUMENT_EXTENSIONS,
} from '../services/documents/index.ts';
import { normalizeAccount } from '../services/library/workflow-accounts.ts';
import {
  deleteWorkflowDocument,
  MAX_WORKFLOW_DOCUMENT_BYTES,
  saveWorkflowDocumentMarkdown,
} from '../services/library/workflow-docs.ts';
import { getWorkflowById } from '../services/library/workflow-store.ts';
import { loggingFailures, type OneDocument } from './logged-failures.ts';

const refuse = (statusCode: number, message: string) => new Failure(message, { statusCode });

/** The routes with which a page in a browser uploads project documents, and takes them back. */
export function projectDocumentRoutes(libraryDir: string) {
  const routes = Router();
  routes.post(
    '/:id/documents',
    raw({ type: 'application/octet-stream', limit: MAX_WORKFLOW_DOCUMENT_BYTES }),
    loggingFailures<OneDocument>(
      'Upload workflow document error:',
      async ({ params, query, body, headers }, response) => {
        requireProject(params.id, query);
        const sourceFilename = readName(headers['x-morlavex-filename']);
        const extension = extensionOf(sourceFilename);
        // The raw parser yields a Buffer only for a body sent as application/octet-stream, so
        // another content type is refused here, before the converter would receive something that
        // is not bytes. A body above the size limit is turned away by the parser and does not get
        // this far.
        if (!WORKFLOW_DOCUMENT_EXTENSIONS.includes(extension) || !Buffer.isBuffer(body)) {
          throw refuse(400, `Unsupported document type: ${extension || 'unknown'}`);
        }
        const markdown = await convertDocumentToMarkdown(sourceFilename, body);
        const document = await saveWorkflowDocumentMarkdown({
          libraryDir,
          workflowId: params.id,
          sourceFilename,
          markdown,
        });
        response.json({ success: true, document });
      },
      { ownStatus: true },
    ),
  );
  routes.delete(
    '/:id/documents/:name',
    loggingFailures<{ id: string; name: string }>(
      'Delete workflow document error:',
      async ({ params, query }, response) => {
        requireProject(params.id, query);
        await deleteWorkflowDocument(libraryDir, params.id, params.name);
        response.json({ success: true });
      },
      { ownStatus: true },
    ),
  );
  return routes;

  // Checks the account before the project, so a request without an account gets 401 whether or not
  // the project exists. The lookup includes the account, and its failure gives one 404 for every
  // cause.
  function requireProject(id: string, query: Record<string, unknown>) {
    const account = normalizeAccount({ id: query.accountId, email: query.accountEmail });
    if (!account) throw refuse(401, 'Sign in to upload project documents');
    const project = getWorkflowById(join(libraryDir, 'workflows'), id, account);
    if (!project) throw refuse(404, 'Workflow not found');
  }
}

/**
 * The name arrives percent-encoded: r%C3%A9sum%C3%A9.pdf becomes résumé.pdf. A malformed sequence
 * such as %zz makes decodeURIComponent throw, which becomes a 400. Without the header the name is
 * "document".
 */
function readName(header: string | string[] | undefined) {
  try {
    return decodeURIComponent(String(header ?? 'document'));
  } catch {
    throw refuse(400, 'Invalid document filename');
  }
}
