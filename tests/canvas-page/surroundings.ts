/** What tests change, read and use beside the canvas: keys, models, the queue, saved projects, the library. */
export { loadQueue } from '../../src/backend/queue-storage.ts';
export { placeFromHistory } from '../../src/canvas/uploads/place-from-history.ts';
export {
  describeBlueprint,
  placeBlueprint,
  readBlueprint,
} from '../../src/document/files/blueprints.ts';
export { readDocument } from '../../src/document/files/read-document.ts';
export { writeEnabledModelIds } from '../../src/models/enabled-models.ts';
export { resetSessionModelMemory } from '../../src/models/model-memory.ts';
export { putProviders } from '../../src/providers/provider-status.ts';
export { generateNodes, generationQueue, resumeGenerations } from '../../src/queue/index.ts';
export { session } from '../../src/session/index.ts';
export { NODE_LIBRARY_ENTRIES } from '../../src/workspace/node-library/entries.ts';
export { canRunRecipe, placeRecipe } from '../../src/workspace/node-library/place-recipe.ts';
