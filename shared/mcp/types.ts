/** Where an outside coding agent finds the application, and what it has to show there. */
export interface McpConnection {
  /** 64 lowercase hexadecimal characters. */
  token: string;
  url: string;
}

/** One operation on the open canvas that an outside agent asked for, on its way to the window. */
export interface McpCanvasRequest {
  id: string;
  toolName: string;
  /** As the agent gave it, with its `workflowId` and `clientId`. */
  input: Record<string, unknown>;
  workflowId?: string;
  /** "default" when the agent gave none. */
  clientId: string;
  /** Milliseconds since the epoch. */
  expiresAt: number;
}

/** A tool's outcome as it travels between window, host and backend, before an agent sees it. */
export type McpOutcome = Record<string, unknown> & { ok?: boolean; error?: string };

/** What the backend is asked for on behalf of an outside agent. */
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

/** Whether one outside agent knows the way to the application. */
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

/** The endpoint as the window shows it. */
export interface McpHostState {
  enabled: boolean;
  token: string;
  enabledAgents: McpClientId[];
  port: number;
  running: boolean;
  url: string;
  agents: McpAgentStatus[];
  /** Whether a canvas is open that takes requests. */
  connected: boolean;
  error?: string;
}
