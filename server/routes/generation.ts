/*
 * Connects the generation URLs to the handlers of one service. The handlers don't see the Express
 * request: `read` gives them a plain object with its data and the settings, and they write the
 * answer to the response themselves.
 */
import { type Request, Router } from 'express';
import type { AppLocals } from '../app-locals.ts';
import type { GenerationService } from '../services/generation/index.ts';

export function generationRoutes(service: GenerationService, settings: AppLocals) {
  // These two are called without the service as `this`, unlike the handlers further down, so they
  // must not depend on it.
  const { generateImageHandler, generateVideoHandler } = service;
  // `settings` is the same object for each request, so a change to it is visible to the next
  // handler.
  const read = ({ body, params, query }: Request) => ({ body, params, query, settings });
  const routes = Router();
  routes.post('/generate-image', (request, response) =>
    generateImageHandler(read(request), response),
  );
  routes.post('/generate-video', (request, response) =>
    generateVideoHandler(read(request), response),
  );
  routes.post('/cancel-generation', (request, response) =>
    service.cancelGenerationHandler(read(request), response),
  );
  routes.post('/withdraw-generation', (request, response) =>
    service.withdrawGenerationHandler(read(request), response),
  );
  routes.get('/generation-status/:nodeId', (request, response) =>
    service.generationStatusHandler(read(request), response),
  );
  routes.post('/generation-statuses', (request, response) =>
    service.generationStatusesHandler(read(request), response),
  );
  return routes;
}
