import { getNodeFeed } from '../../document/inputs/node-feed.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { hasRequiredPrompt } from '../../generation/required-prompt.ts';
import { useLostInput } from '../controls/use-lost-input.ts';

/** Whether the node has a prompt to generate from, its own or a connected text. */
export const useHasPrompt = (id: string) =>
  useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node !== undefined && hasRequiredPrompt(node, index);
  });

/** The status text of a node that has no picture or clip as input. */
export function useReadinessText(id: string) {
  const hasLostInput = useLostInput(id) !== undefined;
  const hasWords = useHasPrompt(id);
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
