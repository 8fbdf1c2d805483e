/** What tests change and read beside the canvas: keys, models, the queue and saved projects. */
export { loadQueue } from '../backend/queue-storage.ts';
export { readDocument } from '../document/files/read-document.ts';
export { writeEnabledModelIds } from '../models/enabled-models.ts';
export { resetSessionModelMemory } from '../models/model-memory.ts';
export { putProviders } from '../providers/provider-status.ts';
export { generateNodes, generationQueue, resumeGenerations } from '../queue/index.ts';
export { session } from '../session/index.ts';
