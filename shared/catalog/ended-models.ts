/**
 * Models that their service has ended. They can't be chosen any more, but stay in the catalog, so that
 * nodes that have them can show why they can't be generated.
 */
const ENDED_MODELS: ReadonlySet<string> = new Set(['veo-3.1', 'veo-3.1-fast', 'veo-3.1-lite']);

export const isEndedModel = ({ id }: { id: string }) => ENDED_MODELS.has(id);
