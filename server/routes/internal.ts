/*
 * Lets the shell install and clear the managed provider's credentials, ask about the state of the
 * generation jobs, and run a tool for an outside agent. The tool call is the one route with a
 * course of its own: it loads the tools when needed, stops them when the caller hangs up, and
 * turns an error into an answer.
 */
import { Router } from 'express';
import type { FailureDetails } from '../../shared/failure.ts';
import { sentenceOf } from '../../shared/failure-text.ts';
import type { GenerationJobs } from '../db/generation-jobs.ts';
import type { ExecuteMcpBackendTool } from '../mcp/tools/index.ts';
import type { GenerationService } from '../services/generation/index.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../services/providers/managed-provider-credentials.ts';
import { countRunningPictures } from '../services/reference-assets/paid-picture.ts';

/** Routes that only the shell may call. */
export function internalRoutes({
  generationJobs,
  generations,
  openMcpTools,
}: {
  generationJobs: GenerationJobs;
  /**
   * Only the count is needed, so an object with this one method is enough.
   */
  generations: Pick<GenerationService, 'countUnrecoverable'>;
  /** Loads the tools for outside agents with the first request for them. */
  openMcpTools?: () => Promise<ExecuteMcpBackendTool>;
}) {
  const routes = Router();
  routes
    .route('/managed-provider/bootstrap')
    .post((request, response) => {
      // A request without a body passes `undefined` twice, which leaves the decision to the
      // installer.
      installManagedProviderBootstrap(request.body?.payload, request.body?.context);
      response.json({ success: true });
    })
    .delete((_request, response) => {
      clearManagedProviderCredentials();
      response.json({ success: true });
    });
  routes.get('/generation-jobs/health', (_request, response) => {
    response.json(generationJobs.getGenerationJobHealthReport());
  });
  routes.get('/generation-jobs/without-task', (_request, response) => {
    // Adds work from two separate sources: 2 unrecoverable generations and 1 running picture give
    // 3.
    response.json({ count: generations.countUnrecoverable() + countRunningPictures() });
  });
  routes.post('/mcp/tool', async ({ body }, response) => {
    const hungUp = new AbortController();
    // `close` also follows a completed answer, but by then the tool has finished. If it comes
    // earlier, the signal tells the tool that nobody waits for the result.
    response.once('close', () => hungUp.abort());
    try {
      const execute = await openMcpTools?.();
      const result = await execute?.(body, hungUp.signal);
      if (!hungUp.signal.aborted) response.json(result);
    } catch (error) {
      // The connection is gone, so there is nobody to answer, and an error caused by the abort is
      // no failure to report.
      if (hungUp.signal.aborted) return;
      // An error without a status counts as a bad request. An undefined `code` is left out of the
      // JSON.
      const { statusCode = 400, code } = error as FailureDetails;
      response.status(statusCode).json({ ok: false, error: sentenceOf(error), code });
    }
  });
  return routes;
}
