import type { McpAgentStatus, McpConnection } from '../../../shared/mcp/types.ts';

/** How one agent learns the way to the application. Every operation reads the agent's files anew. */
export interface AgentSetup {
  describe(): Pick<McpAgentStatus, 'configPath' | 'paths' | 'detail'>;
  isInstalled(connection: McpConnection): boolean;
  /** Fails with a message for the person. */
  set(enabled: boolean, connection: McpConnection): void;
}
