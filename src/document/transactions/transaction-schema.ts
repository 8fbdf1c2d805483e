import { z } from 'zod';
import {
  AGENT_CREATABLE_NODE_TYPES,
  type AgentNodePatch,
  nodePatch,
  nodeRef,
} from '../../../shared/agent/node-schema.ts';
import {
  nodeConnection,
  nodeLink,
  nodePosition,
  queueFailurePolicy,
  queueMode,
  resultHandling,
} from '../../../shared/agent/operation-schema.ts';

const filled = z.string().min(1);
const nodeType = z.enum(AGENT_CREATABLE_NODE_TYPES);
const listOf = <Item extends z.ZodType>(item: Item) => z.array(item).min(1);

/** Leaves out the empty texts of agents that fill in every field, since they must not replace anything. */
const withoutEmptyTexts = (patch: AgentNodePatch): AgentNodePatch =>
  Object.fromEntries(
    Object.entries(patch).filter(([, value]) => typeof value !== 'string' || value.trim()),
  );

function settingsOfNewNode(given: AgentNodePatch) {
  const settings = withoutEmptyTexts(given);
  const hasOnlyEmptyTexts = isEmpty(settings) && !isEmpty(given);
  return hasOnlyEmptyTexts ? undefined : settings;
}

const isEmpty = (fields: object) => Object.keys(fields).length === 0;

const createNodeEntry = z.strictObject({
  /** The name that later operations use for the new node. */
  clientRef: filled,
  type: nodeType,
  title: z.string().optional(),
  prompt: z.string().optional(),
  position: nodePosition,
  settings: nodePatch.transform(settingsOfNewNode).optional(),
  referenceAssetId: filled.optional(),
});
export type CreateNodeEntry = z.infer<typeof createNodeEntry>;

const nodeUpdate = z
  .strictObject({
    target: nodeRef,
    patch: nodePatch.transform(withoutEmptyTexts),
    resultHandling: resultHandling.optional(),
    /** The name for the copy, if one is made. */
    clientRef: filled.optional(),
    nodeType: nodeType.optional(),
  })
  // The agent's idea of the type is ignored; that of the existing node counts.
  .transform(({ nodeType: _, ...update }) => update);
export type NodeUpdate = z.infer<typeof nodeUpdate>;

const mediaOperation = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('setSelectedVideoFrame'),
    target: nodeRef,
    sourceVideo: nodeRef,
    timeSeconds: z.number().min(0),
  }),
  z.strictObject({
    kind: z.literal('setVideoTrimRange'),
    target: nodeRef,
    startSeconds: z.number().min(0),
    endSeconds: z.number().positive(),
  }),
]);
export type MediaOperation = z.infer<typeof mediaOperation>;

export const CanvasOperation = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('createNodes'), nodes: listOf(createNodeEntry) }),
  z.strictObject({ type: z.literal('updateNodes'), updates: listOf(nodeUpdate) }),
  z.strictObject({ type: z.literal('connectNodes'), connections: listOf(nodeConnection) }),
  z.strictObject({ type: z.literal('disconnectNodes'), connections: listOf(nodeLink) }),
  z.strictObject({ type: z.literal('deleteNodes'), targets: listOf(nodeRef) }),
  z.strictObject({ type: z.literal('mediaOperations'), operations: listOf(mediaOperation) }),
  z.strictObject({
    type: z.literal('queueNodes'),
    targets: listOf(nodeRef),
    mode: queueMode.default('targets_only'),
    autoStart: z.boolean().optional(),
    failurePolicy: queueFailurePolicy.optional(),
  }),
]);
export type CanvasOperation = z.infer<typeof CanvasOperation>;
/** A change that an agent requests. Either all of its operations are applied, or none. */
export const CanvasTransaction = z.strictObject({ operations: listOf(CanvasOperation) });

/**
 * The first problem of an invalid request, as text for the agent. Our own rules have their own text; for
 * others, the field is named.
 */
export function describeProblem({ issues: [first] }: z.ZodError, otherwise: string) {
  if (!first || first.code === 'custom') return first?.message || otherwise;
  return [first.path.join('.'), first.message].filter(Boolean).join(': ');
}
