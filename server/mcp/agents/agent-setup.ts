import type { McpAgentStatus, McpConnection } from '../../../shared/mcp/types.ts';

/**
 * Sets up one agent's connection to the application. Every operation reads the agent's files anew.
 */
export interface AgentSetup {
  describe(): Pick<McpAgentStatus, 'configPath' | 'paths' | 'detail'>;
  isInstalled(connection: McpConnection): boolean;
  /** Throws a failure whose message the person can read. */
  set(enabled: boolean, connection: McpConnection): void;
}
