/**
 * Models that their service no longer runs. They stay in the catalog and on the nodes that have them, so
 * that these can say why they can't generate, but nobody is offered them.
 */
const ENDED_MODELS: ReadonlySet<string> = new Set(['veo-3.1', 'veo-3.1-fast', 'veo-3.1-lite']);

export const isEndedModel = ({ id }: { id: string }) => ENDED_MODELS.has(id);
