import { Router } from 'express';
import type { GenerationJobs } from '../db/generation-jobs.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../services/managed-provider-credentials.ts';

/** What only the shell may ask for. */
export function internalRoutes({ generationJobs }: { generationJobs: GenerationJobs }) {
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
  return routes;
}
