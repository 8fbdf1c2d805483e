/** The tools that the assistant may call, in the order in which it reads about them. */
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

/** Those that the backend answers itself. The others change or read the canvas, so the window runs them. */
export const SERVER_EXECUTED_TOOL_NAMES = NEW_AGENT_TOOL_NAMES.slice(0, 5);
export const SERVER_EXECUTED_TOOLS: ReadonlySet<string> = new Set(SERVER_EXECUTED_TOOL_NAMES);
export const FRONTEND_EXECUTED_TOOLS: ReadonlySet<string> = new Set(NEW_AGENT_TOOL_NAMES.slice(5));

/** Names that a model may make up, for what is done in single steps here. */
export const DISALLOWED_AGENT_TOOL_NAMES = [
  'imageEdit',
  'multiStepWorkflow',
  'generateFullCampaign',
  'autoBuildGraph',
  'executeAndWaitForResult',
] as const;
