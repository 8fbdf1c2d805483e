/*
 * Picks the one line of progress text for a node from its stored fields and its live queue status.
 * The hooks all run before the first return, because React needs the same hooks in each render.
 */
import { trimKindOf } from '../../document/inputs/trim-source.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { useLiveStatus } from '../../queue/index.ts';
import { formatQueueStageLabel } from '../../queue/queue-stage.ts';

/** The progress text of the node's generation, the same on its card and above it. */
export function useRunningLabel(id: string) {
  const isCancelable = useNodeField(id, 'generationCancelable');
  const isDraft = useNodeField(id, 'videoMode') === 'draft-enhance';
  const isTrim = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && trimKindOf(node) !== undefined;
  });
  const live = useLiveStatus(id);
  // The order decides: a trim never shows queue stages, and a live status outranks the stored
  // fields.
  if (isTrim) return 'Trimming...';
  if (live) return formatQueueStageLabel(live, 'running');
  if (isCancelable) return 'Preparing · Preparing request';
  return `${isDraft ? 'Enhancing draft' : 'Generating'} · Submitted to provider`;
}
