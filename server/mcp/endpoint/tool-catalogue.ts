/*
 * Builds the list of tools offered to outside agents. It joins the definitions written out here
 * with the assistant's own tools, whose schemas gain the canvas fields on the way. Tools written
 * out here carry their hints directly, while those of the assistant get theirs from name lists, so
 * a changed tool may need a change in those lists too. MCP_READ_TOOLS serves both as such a list
 * and as an export, and therefore also names tools that are written out here.
 */
import { z } from 'zod';
import { type AgentToolName, NEW_AGENT_TOOL_NAMES } from '../../../shared/agent/tool-names.ts';
import { getNewAgentAISDKTools } from '../../new-agent/tools/tool-contract.ts';
import {
  clientId,
  generateMediaInput,
  getGenerationInput,
  listModelsInput,
  mediaType,
  paging,
  queueObservationInput,
} from '../tool-inputs.ts';

/**
 * The schema has to be an object schema, because the tool's arguments arrive as named fields.
 * Everything except the name is handed on as one definition at registration.
 */
export interface McpToolDefinition {
  name: string;
  description: string;
  inputSchema: z.ZodObject;
  annotations: ToolHints;
}

/**
 * Advice for the calling client, for example on whether to ask its user first. Nothing is enforced
 * by these values. A client may assume the worst about a hint that is left out, so tools that
 * change something state destructiveHint even when it is false.
 */
interface ToolHints {
  readOnlyHint?: boolean;
  destructiveHint?: boolean;
  openWorldHint?: boolean;
  idempotentHint?: boolean;
}

/** Tools that change nothing, so they are allowed while the assistant works. */
export const MCP_READ_TOOLS: ReadonlySet<string> = new Set([
  'getCanvas',
  'getCapabilities',
  'getNodeDetails',
  'getQueueRun',
  'waitForQueueRun',
  'getProjectState',
  'loadSkill',
  'readImageNodes',
  'listGenerationModels',
  'listProjects',
]);

/**
 * The fields that tie a call to a canvas. workflowId is required here, so an agent must name the
 * canvas it means, and a call meant for one canvas does not silently act on another after a
 * switch.
 */
const own = {
  workflowId: z
    .string()
    .min(1)
    .max(200)
    .describe('The workflowId returned by getCanvas. Calls fail if the user switches canvas.'),
  clientId: clientId
    .describe(
      'A unique ID for your agent conversation, reused across calls to isolate clientRef aliases.',
    )
    .optional(),
};
/**
 * For tools that can be called before a workflowId is known. getCanvas is where an agent learns
 * that ID, so it could not demand one.
 */
const optionalCanvas = { ...own, workflowId: own.workflowId.optional() };
const filled = z.string().min(1);
/**
 * The same upper length as workflowId. focusNodes takes the uncapped form for its node IDs
 * instead.
 */
const id = filled.max(200);

/**
 * Has no destructiveHint, since that hint only means something for a tool that is not read-only.
 */
const READS: ToolHints = { readOnlyHint: true, openWorldHint: false };
const CHANGES: ToolHints = { readOnlyHint: false, destructiveHint: false, openWorldHint: false };
/**
 * Used for work that reaches a provider and is keyed by a requestId or jobId. The idempotent hint
 * tells a client that repeating a call with the same key is acceptable, which matters after a
 * timeout.
 */
const ORDERS: ToolHints = { ...CHANGES, openWorldHint: true, idempotentHint: true };

/**
 * The order here is the order in which agents see these tools, ahead of the assistant's. The
 * strict objects written here refuse unknown fields, so a misspelt argument gives an error instead
 * of being ignored. A project title is trimmed before its length is checked, so one of three
 * spaces is refused as empty. Descriptions repeat limits from the schemas, such as 1–20 nodes, and
 * have to change with them.
 */
const MCP_ONLY_TOOLS: readonly McpToolDefinition[] = [
  {
    name: 'listProjects',
    description:
      'List saved Morlavex canvas projects accessible to the signed-in account, newest first. Follow pagination.nextOffset while hasMore is true to see all projects. Does not save or switch the current canvas. projectId is the same ID as workflowId.',
    inputSchema: z.strictObject({ clientId: own.clientId, ...paging }),
    annotations: READS,
  },
  {
    name: 'createProject',
    description:
      'Create and open a named, empty Morlavex canvas project. Pass the current workflowId from getCanvas as a switch guard. Saves the current canvas first; fails if saving fails or canvas generation/Morly is active. Returns the new projectId and workflowId. After an uncertain result, use listProjects/getCanvas before retrying to avoid duplicate projects.',
    inputSchema: z.strictObject({ ...own, title: z.string().trim().min(1).max(200) }),
    annotations: CHANGES,
  },
  {
    name: 'openProject',
    description:
      'Open a saved Morlavex canvas project by projectId from listProjects. workflowId is the currently open canvas ID from getCanvas, not the destination. Saves the current canvas first; fails if saving fails or generation/Morly is active. Use the returned workflowId for subsequent canvas calls.',
    inputSchema: z.strictObject({ ...own, projectId: id.regex(/^[\w-]+$/) }),
    annotations: CHANGES,
  },
  {
    name: 'listGenerationModels',
    description:
      'List image and video models for connected desktop providers: validated saved API keys and the selected SuperGrok OAuth connection. Returns credential source, exact model IDs and supported settings without secrets. No canvas is needed; provider permissions, limits and availability are checked when generating. Use getCapabilities for canvas models, including Morlavex managed models.',
    inputSchema: listModelsInput,
    annotations: READS,
  },
  {
    name: 'generateMedia',
    description:
      'Generate an image or video into the coding agent’s existing workingDirectory using a connected desktop provider. xAI uses the API Key or SuperGrok connection selected in Morlavex Settings. No canvas nodes are created. First choose an exact modelId from listGenerationModels. Returns jobId and status; succeeded jobs include saved files. Reuse the same requestId and identical inputs after uncertainty to recover the same job without starting another paid request. Poll getGeneration until saved or failed. Existing project files are never overwritten.',
    inputSchema: generateMediaInput,
    annotations: ORDERS,
  },
  {
    name: 'getGeneration',
    description:
      'Poll a quick generation by jobId and save completed outputs into its original workingDirectory. Returns status and files once saved. This may write local files, but does not start another paid generation. If status is save_failed, correct the reported directory or file problem and poll the same jobId to retry saving. No canvas is needed.',
    inputSchema: getGenerationInput,
    annotations: ORDERS,
  },
  {
    name: 'getCanvas',
    description:
      'Read a compact, paginated overview: node IDs, types, titles, statuses, graph and selection. Use getNodeDetails for prompts and outputs, getCapabilities for models, and waitForQueueRun for generation completion.',
    inputSchema: z.strictObject({ ...optionalCanvas, ...paging }),
    annotations: READS,
  },
  {
    name: 'getCapabilities',
    description:
      'List enabled canvas model IDs and providers. Supply modelIds for exact controls; detail full requests all controls. Supports type/provider filters and pagination. Use these controls when creating or updating nodes.',
    inputSchema: z.strictObject({
      ...optionalCanvas,
      type: mediaType.optional(),
      providerId: filled.max(100).optional(),
      modelIds: z.array(id).min(1).max(20).optional(),
      detail: z.enum(['summary', 'full']).optional(),
      ...paging,
    }),
    annotations: READS,
  },
  {
    name: 'getNodeDetails',
    description:
      'Read prompts, controls, affordances and output URLs of 1–20 specified nodes. Inline media is omitted; use readImageNodes for pixels. Unknown IDs fail explicitly.',
    inputSchema: z.strictObject({ ...own, nodeIds: z.array(id).min(1).max(20) }),
    annotations: READS,
  },
  {
    name: 'getQueueRun',
    description:
      'Read compact progress and outputs for the exact queueRunId returned by queueNodes. Terminal is true only when all attempts settle. Reuse the same clientId.',
    inputSchema: queueObservationInput,
    annotations: READS,
  },
  {
    name: 'waitForQueueRun',
    description:
      'Wait up to 25 seconds for a queue run to finish or need attention; afterRevision also returns on meaningful changes. Timeouts remain pending. Repeat waiting without requeuing; inspect outputs after terminal success.',
    inputSchema: queueObservationInput,
    annotations: READS,
  },
  {
    name: 'getProjectState',
    description:
      'Read video project capsules and take reviews created through MCP. This memory is separate from Morly conversations.',
    inputSchema: z.strictObject(own),
    annotations: READS,
  },
  {
    name: 'focusNodes',
    description:
      'Select existing nodes and fit their combined bounds into the visible canvas with padding, within the canvas zoom limits.',
    inputSchema: z.strictObject({ ...own, nodeIds: z.array(filled).min(1).max(100) }),
    annotations: CHANGES,
  },
];

/**
 * Covers only the assistant's tools. A name missing here is announced as not destructive, so a new
 * assistant tool that removes or overwrites something has to be added.
 */
const DESTRUCTIVE = ['deleteNodes', 'updateNodes', 'disconnectNodes'];
/**
 * Works the same way for tools that reach beyond the canvas: a name that is not listed gets an
 * explicit false.
 */
const OPEN_WORLD = ['queueNodes', 'read_image', 'analyze_video', 'reviewGeneratedTake'];

/** The description for other agents, as no confirmation is asked here. */
const DELETES_AT_ONCE =
  'Delete the specified nodes from the open canvas. This runs immediately; obtain user authorization through your own agent before deleting.';

/**
 * Takes the assistant's definition and adds the canvas fields with safeExtend, which keeps a
 * schema's refinements and does not let a field be replaced by one of an incompatible type.
 * loadSkill gets the optional form, so it can be called without a canvas. For deleteNodes the
 * lists give readOnlyHint false, destructiveHint true and openWorldHint false.
 */
function describeAssistantTool(name: AgentToolName): McpToolDefinition {
  const { description, inputSchema } = getNewAgentAISDKTools()[name];
  return {
    name,
    description: name === 'deleteNodes' ? DELETES_AT_ONCE : description,
    inputSchema:
      name === 'loadSkill' ? inputSchema.safeExtend(optionalCanvas) : inputSchema.safeExtend(own),
    annotations: {
      readOnlyHint: MCP_READ_TOOLS.has(name),
      destructiveHint: DESTRUCTIVE.includes(name),
      openWorldHint: OPEN_WORLD.includes(name),
    },
  };
}

/** All tools that other agents can call, in the order in which they are listed. */
export const getMorlavexMcpTools = (): McpToolDefinition[] => [
  ...MCP_ONLY_TOOLS,
  ...NEW_AGENT_TOOL_NAMES.map(describeAssistantTool),
];
