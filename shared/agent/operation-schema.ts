import { z } from 'zod';
import { nodeRef } from './node-schema.ts';

/** The parts that the schemas of the assistant's tools and of the canvas's transactions share. */

export const nodePosition = z.strictObject({ x: z.number(), y: z.number() });

/** Whether a change is made to the node itself or to a copy of it. */
export const resultHandling = z.enum(['auto', 'in_place', 'duplicate']);

export const nodeLink = z.strictObject({ source: nodeRef, target: nodeRef });

/**
 * A connection with the role of its input. The role is only shown to people: the canvas works out
 * how an input is used.
 */
export const nodeConnection = nodeLink.extend({
  inputRole: z
    .enum(['prompt', 'image', 'video', 'style', 'character', 'product', 'background'])
    .optional(),
});

export const queueMode = z.enum(['targets_only', 'dependency_graph']);
export const queueFailurePolicy = z.enum(['halt_dependents', 'continue_independent']);

export const readImageNodesInput = z.strictObject({
  nodeIds: z.array(z.string().min(1)).min(1).max(4),
});
