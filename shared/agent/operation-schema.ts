import { z } from 'zod';
import { nodeRef } from './node-schema.ts';

/** What the assistant's tools and the canvas's transactions take in the same form. */

export const nodePosition = z.strictObject({ x: z.number(), y: z.number() });

/** Whether a change goes into the node or into a copy of it. */
export const resultHandling = z.enum(['auto', 'in_place', 'duplicate']);

export const nodeLink = z.strictObject({ source: nodeRef, target: nodeRef });

/** The role is for people to read: the canvas finds out by itself what an input serves as. */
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
