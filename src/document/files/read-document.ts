import * as z from 'zod/mini';
import type { CanvasDraft } from '../../../shared/draft.ts';
import type { WorkflowGroup, WorkflowNode } from '../../../shared/workflow-node.ts';
import type { CanvasDocument } from '../document.ts';
import { breakCircles } from '../inputs/break-circles.ts';
import { fillCalloutCodes, INITIAL_CALLOUTS } from '../inputs/callouts.ts';
import { dropSmallGroups, NEW_GROUP_LABEL } from '../places/groups.ts';
import { LEAST_ZOOM, MOST_ZOOM } from '../places/viewport.ts';
import { releaseVideoFrames } from '../results/video-moment.ts';
import { label, listOf, optional, place, readNode } from './read-node.ts';

const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const title = z.catch(z.string().check(z.minLength(1), z.maxLength(10_000)), 'Untitled');

const viewport = z.catch(
  z.object({
    x: place,
    y: place,
    zoom: z.catch(z.number().check(z.gte(LEAST_ZOOM), z.lte(MOST_ZOOM)), 1),
  }),
  { x: 0, y: 0, zoom: 1 },
);

const codeNumber = z.int().check(z.gte(1), z.lte(1e9));
const callouts = z.catch(
  z.object({
    nextCalloutNumber: codeNumber,
    calloutSuffixCursor: z.catch(z.record(z.string(), codeNumber), {}),
  }),
  INITIAL_CALLOUTS,
);

const group = z.looseObject({
  id: z.string().check(z.minLength(1)),
  nodeIds: z.catch(listOf(z.string()), []),
  label: z.catch(z.string().check(z.maxLength(10_000)), NEW_GROUP_LABEL),
  alignment: z.catch(z.enum(['grid', 'row', 'column']), 'grid'),
  blueprintId: label,
});
const groups = z.catch(listOf(group), []);

/** Reads the nodes of a canvas. If two have the same id, one gets a new id. */
export function readNodes(value: unknown): WorkflowNode[] {
  const taken = new Set<string>();
  const nodes = list(value).flatMap((item) => {
    const node = readNode(item);
    if (!node) return [];
    const id = taken.has(node.id) ? crypto.randomUUID() : node.id;
    taken.add(id);
    return id === node.id ? node : { ...node, id };
  });
  return breakCircles(nodes);
}

/**
 * Reads a stored or received canvas field by field. All outside data enters here: invalid values are
 * corrected or removed, so that the rest of the code can rely on the types.
 */
export function readDocument(stored: Record<string, unknown>): CanvasDocument {
  const { nodes, state } = fillCalloutCodes(
    callouts.parse(stored),
    releaseVideoFrames(readNodes(stored.nodes)),
  );
  return {
    title: title.parse(stored.title),
    ...dropSmallGroups(groups.parse(stored.groups) as WorkflowGroup[], nodes),
    viewport: viewport.parse(stored.viewport),
    callouts: state,
  };
}

const ids = optional(listOf(z.string()));

/** Reads a draft so far that it can be applied. The resulting document is checked as a whole. */
export function readDraft(draft: CanvasDraft): CanvasDraft {
  const nodes = list(draft.nodes).flatMap((node) => readNode(node) ?? []);
  const order = ids.parse(draft.order);
  return { ...draft, nodes, order };
}
