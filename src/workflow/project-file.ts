import { NodeStatus, NodeType, type WorkflowNode } from '../../shared/workflow-node.ts';
import { fillCalloutCodes, INITIAL_CALLOUTS } from '../canvas/model/callouts.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../canvas/model/document.ts';
import { dropSmallGroups } from '../canvas/model/groups.ts';

const nodeTypes = new Set<unknown>(Object.values(NodeType));
const statuses = new Set<unknown>(Object.values(NodeStatus));

/**
 * A stored project as a canvas. This is where its data enters the page: what is broken is mended or
 * left out here, and everything else trusts its types.
 */
export function readProject(stored: Record<string, unknown>): CanvasDocument {
  const nodes = list(stored.nodes).flatMap(readNode);
  const { x, y, zoom } = record(stored.viewport);
  const callouts = Number.isInteger(stored.nextCalloutNumber)
    ? {
        nextCalloutNumber: stored.nextCalloutNumber as number,
        calloutSuffixCursor: record(stored.calloutSuffixCursor) as Record<string, number>,
      }
    : INITIAL_CALLOUTS;
  const coded = fillCalloutCodes(callouts, nodes);
  const groups = list(stored.groups).filter(
    (group): group is never => typeof record(group).id === 'string',
  );
  return {
    title: typeof stored.title === 'string' && stored.title ? stored.title : 'Untitled',
    ...dropSmallGroups(groups, coded.nodes),
    viewport: {
      x: finite(x, 0),
      y: finite(y, 0),
      zoom: Math.max(0.01, finite(zoom, 1)),
    },
    callouts: coded.state,
  };
}

function readNode(value: unknown): WorkflowNode[] {
  const node = record(value);
  if (typeof node.id !== 'string' || !nodeTypes.has(node.type)) return [];
  return [
    {
      ...node,
      x: finite(node.x, 0),
      y: finite(node.y, 0),
      prompt: typeof node.prompt === 'string' ? node.prompt : '',
      model: typeof node.model === 'string' ? node.model : '',
      status: statuses.has(node.status) ? node.status : 'idle',
      parentIds: list(node.parentIds).filter((id) => typeof id === 'string'),
    } as WorkflowNode,
  ];
}

/** Nodes of kinds that only a newer version knows: they can't be shown, but must not be lost. */
export const nodesOfNewerVersion = (stored: Record<string, unknown>) =>
  list(stored.nodes).filter((node) => {
    const { id, type } = record(node);
    return typeof id === 'string' && typeof type === 'string' && !nodeTypes.has(type);
  });

/** The canvas as a save takes it. */
export const writeProject = ({ callouts, ...document }: CanvasDocument) => ({
  ...document,
  ...callouts,
});

export const NEW_PROJECT = EMPTY_DOCUMENT;

const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const record = (value: unknown) =>
  (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>;
const finite = (value: unknown, otherwise: number) =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise;
