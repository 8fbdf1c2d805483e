/** The address and the token with which an outside coding agent connects to the application. */
export interface McpConnection {
  /** The secret token: 64 lowercase hexadecimal characters. */
  token: string;
  url: string;
}

/** A request of an outside agent to read or change the open canvas, as the window receives it. */
export interface McpCanvasRequest {
  id: string;
  toolName: string;
  /** The agent's arguments, including `workflowId` and `clientId`. */
  input: Record<string, unknown>;
  workflowId?: string;
  /** The agent's own id for this connection; "default" when it gave none. */
  clientId: string;
  /** The time when the request expires, in milliseconds since the epoch. */
  expiresAt: number;
}

/** The result of a tool, before it is put into the form that agents read. */
export type McpOutcome = Record<string, unknown> & { ok?: boolean; error?: string };

/** A tool call of an outside agent that the backend answers. */
export interface McpBackendToolRequest {
  toolName: string;
  input?: Record<string, unknown>;
  workflowId?: string;
  accountId?: string;
  toolCallId?: string;
}

/** The outside agents that can be connected, in the order in which they are listed. */
export const MCP_CLIENTS = [
  { id: 'codex', name: 'Codex' },
  { id: 'claude', name: 'Claude' },
  { id: 'grok-build', name: 'Grok Build' },
  { id: 'cursor', name: 'Cursor' },
  { id: 'opencode', name: 'OpenCode' },
  { id: 'pi', name: 'Pi' },
  { id: 'hermes', name: 'Hermes' },
  { id: 'openclaw', name: 'OpenClaw' },
  { id: 'kimi-code', name: 'Kimi Code' },
  { id: 'dsh', name: 'DSH' },
  { id: 'minimax-code', name: 'MiniMax Code' },
  { id: 'zcode', name: 'ZCode' },
  { id: 'prime-agent', name: 'Prime Agent' },
  { id: 'amp', name: 'Amp' },
] as const;

export type McpClientId = (typeof MCP_CLIENTS)[number]['id'];

/** Whether one outside agent is set up to use the application. */
export interface McpAgentStatus {
  id: McpClientId;
  name: string;
  supported: boolean;
  installed: boolean;
  enabled: boolean;
  status: 'installed' | 'not_installed' | 'error' | 'unavailable';
  configPath?: string;
  paths?: string[];
  detail?: string;
  error?: string;
}

/** The state of the endpoint for outside agents, as the settings show it. */
export interface McpHostState {
  enabled: boolean;
  token: string;
  enabledAgents: McpClientId[];
  port: number;
  running: boolean;
  url: string;
  agents: McpAgentStatus[];
  /** Whether a canvas is open that can answer requests. */
  connected: boolean;
  error?: string;
}
