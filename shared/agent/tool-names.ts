/** The tools that the backend runs itself. */
export const SERVER_EXECUTED_TOOL_NAMES = [
  'loadSkill',
  'read_image',
  'analyze_video',
  'updateVideoProjectState',
  'reviewGeneratedTake',
] as const;
export type ServerToolName = (typeof SERVER_EXECUTED_TOOL_NAMES)[number];

/** The tools that the window runs, since they read or change the canvas. */
export const FRONTEND_EXECUTED_TOOL_NAMES = [
  'createNodes',
  'updateNodes',
  'connectNodes',
  'disconnectNodes',
  'deleteNodes',
  'readImageNodes',
  'queueNodes',
] as const;
export type CanvasToolName = (typeof FRONTEND_EXECUTED_TOOL_NAMES)[number];

/** The tools that the assistant may call, in the order in which the prompt lists them. */
export const NEW_AGENT_TOOL_NAMES = [
  ...SERVER_EXECUTED_TOOL_NAMES,
  ...FRONTEND_EXECUTED_TOOL_NAMES,
] as const;
export type AgentToolName = (typeof NEW_AGENT_TOOL_NAMES)[number];

export const SERVER_EXECUTED_TOOLS: ReadonlySet<string> = new Set(SERVER_EXECUTED_TOOL_NAMES);
export const FRONTEND_EXECUTED_TOOLS: ReadonlySet<string> = new Set(FRONTEND_EXECUTED_TOOL_NAMES);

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
