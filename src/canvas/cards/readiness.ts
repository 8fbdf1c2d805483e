import { getNodeFeed } from '../../document/changes/mend-nodes.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { saysEnough } from '../../generation/enough-words.ts';
import { useLostInput } from '../use-lost-input.ts';

/** Whether there are words to generate the node from, its own or connected ones. */
export const useSaysEnough = (id: string) =>
  useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node !== undefined && saysEnough(node, index);
  });

/** What a card that is fed by no picture or clip has to say of itself. */
export function useReadiness(id: string) {
  const hasLostInput = useLostInput(id) !== undefined;
  const hasWords = useSaysEnough(id);
  const isIncomplete = useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node !== undefined && getNodeFeed(node, index).isIncomplete;
  });
  const isMade = useNodeField(id, 'status') === 'success';
  if (hasLostInput) return 'Its input is gone';
  if (!hasWords || isIncomplete) return 'Waiting for input...';
  return isMade ? 'From words alone' : 'Ready to generate';
}
