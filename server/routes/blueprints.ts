/*
 * Serves the stored blueprints: creating, listing, loading, changing and deleting them. The
 * handlers leave the work to the store and pass it the folder on each call. Routes for a single
 * blueprint end in one shared helper, which turns a missing one into a 404.
 */
import { type Response, Router } from 'express';
import {
  createBlueprint,
  deleteBlueprintById,
  getBlueprintById,
  listBlueprints,
  updateBlueprintById,
} from '../services/library/blueprint-store.ts';
import type { SanitizeNodes } from '../services/library/workflow-store.ts';
import { loggingFailures, type OneDocument } from './logged-failures.ts';

interface Dependencies {
  blueprintsDir: string;
  sanitizeNodes: SanitizeNodes;
}

export function blueprintRoutes({ blueprintsDir, sanitizeNodes }: Dependencies) {
  const routes = Router();
  routes.post(
    '/',
    loggingFailures(
      'Save blueprint error:',
      ({ body = {} }, response) => {
        response.json(createBlueprint(blueprintsDir, body, sanitizeNodes));
      },
      { ownStatus: true },
    ),
  );
  routes.get(
    '/',
    loggingFailures('List blueprints error:', async (_request, response) => {
      response.json(await listBlueprints(blueprintsDir));
    }),
  );
  routes.get(
    '/:id',
    loggingFailures<OneDocument>('Load blueprint error:', ({ params }, response) => {
      answer(response, getBlueprintById(blueprintsDir, params.id));
    }),
  );
  routes.patch(
    '/:id',
    loggingFailures<OneDocument>('Update blueprint error:', ({ params, body = {} }, response) => {
      const result = updateBlueprintById(blueprintsDir, params.id, body, sanitizeNodes);
      // Sends the blueprint itself and not the store's wrapper. If nothing was found, the
      // expression is false.
      answer(response, result.found && result.blueprint);
    }),
  );
  routes.delete(
    '/:id',
    loggingFailures<OneDocument>('Delete blueprint error:', ({ params }, response) => {
      const { found } = deleteBlueprintById(blueprintsDir, params.id);
      // A deleted blueprint can't be sent back, so a plain success object stands in for it.
      answer(response, found && { success: true });
    }),
  );
  return routes;
}

/**
 * Any falsy value counts as not found, which lets callers pass `found && value` directly.
 */
function answer(response: Response, found: unknown) {
  if (found) response.json(found);
  else response.status(404).json({ error: 'Blueprint not found' });
}
