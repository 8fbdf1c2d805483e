import { Router } from 'express';
import type { GenerationJobs } from '../db/generation-jobs.ts';
import type { GenerationService } from '../services/generation/index.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../services/providers/managed-provider-credentials.ts';

/** What only the shell may ask for. */
export function internalRoutes({
  generationJobs,
  generations,
}: {
  generationJobs: GenerationJobs;
  generations: Pick<GenerationService, 'countWithoutTask'>;
}) {
  const routes = Router();
  routes
    .route('/managed-provider/bootstrap')
    .post((request, response) => {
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
    response.json({ count: generations.countWithoutTask() });
  });
  return routes;
}
