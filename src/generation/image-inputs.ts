import { getNodeModelId } from '../../shared/models/model-settings.ts';
import { getImageInputLimit } from '../../shared/providers.ts';
import type { GenerationInput, WorkflowNode } from '../../shared/workflow-node.ts';
import { getConnectedInputs } from '../document/inputs/connected-inputs.ts';
import { getParentInputSource } from '../document/inputs/input-sources.ts';
import type { NodeIndex } from '../document/node-index.ts';

/** The connected pictures that go into an image request, as many as its model takes. */
export const getImageInputs = (node: WorkflowNode, nodes: NodeIndex): GenerationInput[] =>
  getConnectedInputs(node, nodes)
    .slice(0, getImageInputLimit(getNodeModelId(node)))
    .flatMap(({ source }) => getParentInputSource(source, node) ?? [])
    .map((source) => ({ ...source, role: 'image' }));
