import { getImageInputLimit } from '../../shared/providers.ts';
import type { GenerationInput, WorkflowNode } from '../../shared/workflow-node.ts';
import type { NodeIndex } from '../canvas/model/node-index.ts';
import { getParentInputSource, type InputSource } from './input-sources.ts';

const MOST_INPUT_IMAGES = 8;

/** The pictures that an image is made from, in the order of its connections. */
export function getImageInputs(node: WorkflowNode, nodes: NodeIndex): GenerationInput[] {
  const limit = Math.min(getImageInputLimit(node.imageModel || node.model), MOST_INPUT_IMAGES);
  return node.parentIds
    .flatMap((id) => findSource(id, node, nodes) ?? [])
    .slice(0, limit)
    .map((source) => ({ ...source, role: 'image' }));
}

/** A node that is still empty passes on what its own first input brings. */
function findSource(parentId: string, child: WorkflowNode, nodes: NodeIndex) {
  const seen = new Set<string>();
  let id: string | undefined = parentId;
  while (id && !seen.has(id)) {
    seen.add(id);
    const parent = nodes.get(id);
    if (!parent || parent.type === 'Text') return undefined;
    const source: InputSource | undefined = getParentInputSource(parent, child);
    if (source?.sourceUrl) return source;
    id = parent.parentIds[0];
  }
  return undefined;
}
