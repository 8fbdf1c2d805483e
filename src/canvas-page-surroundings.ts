/** What tests change, read and use beside the canvas: keys, models, the queue, saved projects, the library. */
export { loadQueue } from './backend/queue-storage.ts';
export { placeFromHistory } from './canvas/uploads/place-from-history.ts';
export {
  describeBlueprint,
  placeBlueprint,
  readBlueprint,
} from './document/files/blueprints.ts';
export { readDocument } from './document/files/read-document.ts';
export { writeEnabledModelIds } from './models/enabled-models.ts';
export { resetSessionModelMemory } from './models/model-memory.ts';
export { putProviders } from './providers/provider-status.ts';
export { generateNodes, generationQueue, resumeGenerations } from './queue/index.ts';
export { session } from './session/index.ts';
export { NODE_LIBRARY_ENTRIES } from './workspace/node-library/entries.ts';
export { canRunRecipe, placeRecipe } from './workspace/node-library/place-recipe.ts';
