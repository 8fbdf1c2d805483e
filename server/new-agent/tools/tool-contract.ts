/*
 * Defines what each agent tool accepts and presents the tools in two forms: with schema and full
 * guidance for the model, and with a short text and flags for the application. Both forms and the
 * name check follow the same list of names, so they agree on which tools exist and in which order.
 * The schemas are built once, when the module loads, and are reused by each call.
 */
import { z } from 'zod';
import { type AgentNodeType, nodePatchOf, nodeRef } from '../../../shared/agent/node-schema.ts';
import {
  nodeConnection,
  nodeLink,
  nodePosition,
  queueFailurePolicy,
  queueMode,
  readImageNodesInput,
  resultHandling,
} from '../../../shared/agent/operation-schema.ts';
import { TAKE_VERDICTS } from '../../../shared/agent/run.ts';
import {
  type AgentToolName,
  FRONTEND_EXECUTED_TOOLS,
  NEW_AGENT_TOOL_NAMES,
} from '../../../shared/agent/tool-names.ts';
import type { ModelTool } from '../model-parts.ts';
import { TRUSTED_SKILL_IDS } from '../prompt/skills.ts';
import { TOOL_DESCRIPTIONS } from './tool-descriptions.ts';

/**
 * Has to stand above the entry schemas, because their builder functions are hoisted but run while
 * the module loads and read this constant.
 */
const text = z.string();
/**
 * For ids and references, where an empty text must not pass as given. In `nodeId ?? imageUrl`, an
 * empty `nodeId` would hide a filled `imageUrl`.
 */
const filled = z.string().min(1);

/**
 * Node types with the same settings share one schema, since the schemas are sent to the model with
 * each step.
 */
const createEntry = z.discriminatedUnion('type', [
  createEntryOf('Text'),
  createEntryOf('Image'),
  createEntryOf('Video'),
  createEntryOf('Video Trim'),
  createEntryOf('Style', 'Character', 'Product', 'Background').extend({ referenceAssetId: filled }),
]);

/**
 * The settings come from the first type alone, so only types with the same settings may be
 * grouped. The tuple type demands at least one. Because the object is strict, a Text node with a
 * `referenceAssetId` is refused; the reference types add that field with `extend`.
 */
function createEntryOf(...types: [AgentNodeType, ...AgentNodeType[]]) {
  return z.strictObject({
    clientRef: filled,
    type: z.enum(types),
    title: text.optional(),
    prompt: text.optional(),
    position: nodePosition,
    settings: nodePatchOf(types[0]).optional(),
  });
}

/**
 * `nodeType` picks the branch, and with it the settings that the patch is checked against, so an
 * update without it is refused.
 */
const updateEntry = z.discriminatedUnion('nodeType', [
  updateEntryOf('Text'),
  updateEntryOf('Image'),
  updateEntryOf('Video'),
  updateEntryOf('Video Trim'),
  updateEntryOf('Style', 'Character', 'Product', 'Background'),
]);

/**
 * As on creation, the first type stands for its whole group. The patch is required here, though it
 * may be empty, while settings are optional on creation.
 */
function updateEntryOf(...types: [AgentNodeType, ...AgentNodeType[]]) {
  return z.strictObject({
    nodeType: z.enum(types),
    target: nodeRef,
    patch: nodePatchOf(types[0]),
    resultHandling: resultHandling.optional(),
    clientRef: filled.optional(),
  });
}

/**
 * A field of the project's notes that later turns see. Any value is accepted, since nothing depends
 * on it.
 */
const capsuleField = (description: string) =>
  z.unknown().meta({ type: 'string', description }).optional();

/**
 * `satisfies` demands a schema for each tool name yet keeps the exact type of each. Rules that
 * span two fields are refinements, with a message that names what is missing. In `queueNodes` an
 * empty `targets` is refused by its own minimum, while an empty `nodeIds` is refused only if there
 * are no targets either.
 */
const inputSchemas = {
  loadSkill: z.strictObject({ skillId: z.enum(TRUSTED_SKILL_IDS), reason: text.optional() }),
  read_image: z
    .strictObject({
      nodeId: filled.optional(),
      imageUrl: filled.optional(),
      prompt: text.optional(),
    })
    .refine(({ nodeId, imageUrl }) => nodeId ?? imageUrl, 'nodeId or imageUrl is required'),
  analyze_video: z
    .strictObject({
      nodeId: filled.optional(),
      videoUrl: filled.optional(),
      prompt: text.optional(),
    })
    .refine(({ nodeId, videoUrl }) => nodeId ?? videoUrl, 'nodeId or videoUrl is required'),
  updateVideoProjectState: z.strictObject({
    projectId: filled,
    capsule: z.looseObject({
      currentClipId: capsuleField('the clip that is worked on'),
      currentActualState: capsuleField('what the accepted footage really shows at its end'),
    }),
    reason: text.optional(),
  }),
  reviewGeneratedTake: z.strictObject({
    nodeId: filled,
    resultUrl: text.optional(),
    reviewFrameUrl: text.optional(),
    modelId: text.optional(),
    prompt: text.optional(),
    verdict: z.enum(TAKE_VERDICTS).optional(),
    reason: text.optional(),
  }),
  createNodes: z.strictObject({ nodes: z.array(createEntry).min(1) }),
  updateNodes: z.strictObject({ updates: z.array(updateEntry).min(1) }),
  connectNodes: z.strictObject({ connections: z.array(nodeConnection).min(1) }),
  disconnectNodes: z.strictObject({ connections: z.array(nodeLink).min(1) }),
  deleteNodes: z.strictObject({ targets: z.array(nodeRef).min(1) }),
  readImageNodes: readImageNodesInput,
  queueNodes: z
    .strictObject({
      targets: z.array(nodeRef).min(1).optional(),
      nodeIds: z.array(filled).optional(),
      mode: queueMode,
      autoStart: z.boolean().optional(),
      failurePolicy: queueFailurePolicy.optional(),
    })
    .refine(
      ({ targets, nodeIds }) => targets?.length || nodeIds?.length,
      'queueNodes requires targets or nodeIds',
    ),
} satisfies Record<AgentToolName, z.ZodObject>;

interface AgentTool extends ModelTool {
  inputSchema: z.ZodObject;
}

/** The tools that are offered to the chat model. */
export const getNewAgentAISDKTools = () =>
  Object.fromEntries(
    NEW_AGENT_TOOL_NAMES.map((name): [AgentToolName, AgentTool] => {
      // The model reads both texts as one, while the definitions below carry only the role.
      const { role, guidance } = TOOL_DESCRIPTIONS[name];
      return [name, { description: `${role} ${guidance}`, inputSchema: inputSchemas[name] }];
    }),
  ) as Record<AgentToolName, AgentTool>;

/**
 * `requiresApproval` is present on `deleteNodes` alone; the other definitions lack the key instead
 * of holding false.
 */
export const getNewAgentToolDefinitions = () =>
  NEW_AGENT_TOOL_NAMES.map((name) => ({
    name,
    description: TOOL_DESCRIPTIONS[name].role,
    frontendExecuted: FRONTEND_EXECUTED_TOOLS.has(name),
    ...(name === 'deleteNodes' && { requiresApproval: true }),
  }));

/**
 * Once this returns, the compiler accepts the name as a key of the tool maps, so call it before
 * looking up a name that came from outside.
 */
export function assertKnownNewAgentTool(toolName: string): asserts toolName is AgentToolName {
  // Searches the list instead of an object, where an inherited name such as 'toString' would be
  // found.
  if (!(NEW_AGENT_TOOL_NAMES as readonly string[]).includes(toolName)) {
    throw new Error(`Unknown new-agent tool: ${toolName}`);
  }
}
