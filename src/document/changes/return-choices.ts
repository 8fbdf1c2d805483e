import { pickModelSettings, type SettingOf } from '../../../shared/generation-settings.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { asChosen, withNewChoice } from '../../../shared/models/node-choice.ts';
import {
  isUploadedMediaNode,
  type NodePatch,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { findRepair } from './find-repair.ts';
import { isNodeOrdered } from './ordered-nodes.ts';

/**
 * Gives nodes back the model and the settings that were chosen for them, as soon as they can have them:
 * when an input is disconnected, for example, or a key is there again. This doesn't wait until somebody
 * opens their panels, since they may be generated without. With `before`, only nodes are looked at that
 * have changed since, or whose inputs have.
 */
export function returnChoices(
  nodes: readonly WorkflowNode[],
  getActiveModelIds: () => ReadonlySet<string>,
  before?: readonly WorkflowNode[],
): readonly WorkflowNode[] {
  const index = indexNodes(nodes);
  const isAffected = before ? createCheck(index, indexNodes(before)) : () => true;
  const waiting = nodes.filter((node) => waitsForChoice(node) && isAffected(node));
  if (waiting.length === 0) return nodes;
  const activeModelIds = getActiveModelIds();
  const returned = new Map(
    waiting.flatMap((node) => {
      const next = returnChoice(node, index, activeModelIds);
      return next === node ? [] : [[node.id, next]];
    }),
  );
  return returned.size > 0 ? nodes.map((node) => returned.get(node.id) ?? node) : nodes;
}

/** Whether the node has something else than what was chosen, or a shape that follows its inputs. */
const waitsForChoice = (node: WorkflowNode) =>
  node.choice !== undefined &&
  !isNodeOrdered(node) &&
  !isUploadedMediaNode(node) &&
  Boolean(
    node.choice.modelId ||
      node.choice.settings ||
      (node.type !== 'Style' && node.choice.unchosen?.includes('aspectRatio')),
  );

/**
 * The node with what was chosen for it, as far as it can have that now. Only a panel can tell that
 * something else takes its place. What no panel has told yet stays as it was chosen, so that an order is
 * refused with the reason.
 */
function returnChoice(node: WorkflowNode, nodes: NodeIndex, activeModelIds: ReadonlySet<string>) {
  const repair = findRepair(node, nodes, activeModelIds);
  if (!repair) return node;
  const repaired = { ...node, ...repair };
  if (repaired.choice?.modelId && getNodeModelId(repaired) !== getNodeModelId(node)) {
    return asChosen(node);
  }
  const chosen = pickModelSettings(asChosen(node));
  const untold = listHeldSettings(repaired).filter(
    (name) => !listHeldSettings(node).includes(name) || repaired[name] !== node[name],
  );
  const kept = Object.fromEntries(untold.map((name) => [name, chosen[name]]));
  const next = { ...repaired, ...withNewChoice(repaired, kept) };
  const isSame = Object.keys(repair).every(
    (name) =>
      JSON.stringify(next[name as keyof NodePatch]) ===
      JSON.stringify(node[name as keyof NodePatch]),
  );
  return isSame ? node : next;
}

/** The settings that somebody has chosen and the node doesn't have. */
const listHeldSettings = ({ choice: { settings = {}, unchosen = [] } = {} }: WorkflowNode) =>
  (Object.keys(settings) as SettingOf[]).filter(
    (name) => settings[name] !== null && !unchosen.includes(name),
  );

/** Creates the function that tells whether a node or one of its inputs has changed, also far behind it. */
function createCheck(nodes: NodeIndex, before: NodeIndex) {
  const known = new Map<string, boolean>();
  for (const node of nodes.values()) {
    if (hasNewContent(node, before.get(node.id))) known.set(node.id, true);
  }
  if (known.size === 0) return () => false;
  return function isAffected(node: WorkflowNode): boolean {
    const answer = known.get(node.id);
    if (answer !== undefined) return answer;
    known.set(node.id, false);
    const hasNewInput = node.parentIds.some((id) => {
      const parent = nodes.get(id);
      return parent !== undefined && isAffected(parent);
    });
    known.set(node.id, hasNewInput);
    return hasNewInput;
  };
}

/** Whether more than the node's place has changed. Each frame of a drag changes that. */
function hasNewContent(node: WorkflowNode, before: WorkflowNode | undefined) {
  if (node === before) return false;
  const isNew = (field: string) =>
    field !== 'x' &&
    field !== 'y' &&
    node[field as keyof WorkflowNode] !== before?.[field as keyof WorkflowNode];
  return Object.keys(node).some(isNew) || Object.keys(before ?? {}).some(isNew);
}
