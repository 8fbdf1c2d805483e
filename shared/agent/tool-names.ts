/** The tools that the assistant may call, in the order in which the prompt lists them. */
export const NEW_AGENT_TOOL_NAMES = [
  'loadSkill',
  'read_image',
  'analyze_video',
  'updateVideoProjectState',
  'reviewGeneratedTake',
  'createNodes',
  'updateNodes',
  'connectNodes',
  'disconnectNodes',
  'deleteNodes',
  'readImageNodes',
  'queueNodes',
] as const;
export type AgentToolName = (typeof NEW_AGENT_TOOL_NAMES)[number];

/**
 * The tools that the backend runs itself. The window runs the others, which read or change the
 * canvas.
 */
export const SERVER_EXECUTED_TOOL_NAMES = NEW_AGENT_TOOL_NAMES.slice(0, 5);
export const SERVER_EXECUTED_TOOLS: ReadonlySet<string> = new Set(SERVER_EXECUTED_TOOL_NAMES);
export const FRONTEND_EXECUTED_TOOLS: ReadonlySet<string> = new Set(NEW_AGENT_TOOL_NAMES.slice(5));

/**
 * Tool names that a model may invent for steps that have to be made one by one. They are refused.
 */
export const DISALLOWED_AGENT_TOOL_NAMES = [
  'imageEdit',
  'multiStepWorkflow',
  'generateFullCampaign',
  'autoBuildGraph',
  'executeAndWaitForResult',
] as const;
