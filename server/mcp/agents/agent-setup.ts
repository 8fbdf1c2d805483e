import type { McpAgentStatus, McpConnection } from '../../../shared/mcp/types.ts';

/**
 * Sets up one agent's connection to the application. Every operation reads the agent's files anew.
 */
export interface AgentSetup {
  describe(): Pick<McpAgentStatus, 'configPath' | 'paths' | 'detail'>;
  isInstalled(connection: McpConnection): boolean;
  /** Throws a failure whose message the person can read. */
  set(enabled: boolean, connection: McpConnection): void;
  /**
   * Writes the current address and token into the agent's entry, if it is still there. Everything that
   * the person has changed in it stays.
   */
  renew(connection: McpConnection): void;
}
