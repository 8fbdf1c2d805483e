/*
 * Switches, lists and renews our server for the known agents. Each call picks the setup that fits
 * the agent's id and leaves the file work to it, while this layer turns the outcome into a status.
 * The message of a failed switch is remembered per agent and reported until the entry is found
 * installed or a later switch succeeds.
 */
import { homedir } from 'node:os';
import { Failure, messageOf } from '../../../shared/failure.ts';
import {
  MCP_CLIENTS,
  type McpAgentStatus,
  type McpClientId,
  type McpConnection,
} from '../../../shared/mcp/types.ts';
import type { AgentSetup } from './agent-setup.ts';
import { agentTargets, type Home } from './agent-targets.ts';
import { createDshSetup } from './dsh-setup.ts';
import { createEntrySetup } from './entry-setup.ts';
import { createOwnEntries } from './own-entries.ts';
import { createPiSetup } from './pi-setup.ts';

interface ManagerOptions extends Partial<Home> {
  /** Whether the token was once used by this application, so that an entry with it is ours. */
  isFormerToken?(token: string): boolean;
}

/** Adds, checks and removes our server in the configuration files of other agents. */
export function createMcpClientManager({
  homeDir = homedir(),
  env = process.env,
  platform = process.platform,
  isFormerToken = () => false,
}: ManagerOptions = {}) {
  const home = { homeDir, env, platform };
  const own = createOwnEntries(isFormerToken);
  // A status check can see that an entry is missing but not why the last switch failed, so the
  // reason is kept here for as long as the manager lives.
  const failures = new Map<McpClientId, string>();

  function setupOf(id: McpClientId): AgentSetup {
    if (id === 'pi') return createPiSetup(home);
    if (id === 'dsh') return createDshSetup(home, own);
    // The targets are looked up when a method of the setup needs them, so an error in finding them
    // surfaces there and not in setupOf.
    return createEntrySetup(() => agentTargets[id](home), own);
  }

  function inspect(id: McpClientId, connection: McpConnection): McpAgentStatus {
    // The id must be a known one: list takes its ids from the same table, and set checks the id
    // first.
    const { name } = MCP_CLIENTS.find((client) => client.id === id)!;
    try {
      const setup = setupOf(id);
      const installed = setup.isInstalled(connection);
      if (installed) failures.delete(id);
      const error = failures.get(id);
      return {
        id,
        name,
        supported: true,
        installed,
        enabled: installed,
        status: installed ? 'installed' : error ? 'error' : 'not_installed',
        ...setup.describe(),
        ...(error && { error }),
      };
    } catch (error) {
      // An error becomes a status of its own, so one unreadable file doesn't keep list from
      // reporting the other agents. No paths are given in this case.
      return {
        id,
        name,
        supported: true,
        installed: false,
        enabled: false,
        status: 'error',
        error: messageOf(error),
      };
    }
  }

  function set(id: McpClientId, enabled: boolean, connection: McpConnection) {
    if (!MCP_CLIENTS.some((client) => client.id === id)) throw new Failure('Unknown agent.');
    const setup = setupOf(id);
    // Finding the files may fail. That isn't stored as a failure, since every status check reports
    // it again.
    setup.describe();
    try {
      setup.set(enabled, connection);
      failures.delete(id);
    } catch (error) {
      failures.set(id, messageOf(error));
      throw error;
    }
    // The result is read back from the files, not derived from the requested state.
    return inspect(id, connection);
  }

  return {
    set,
    list: (connection: McpConnection) => MCP_CLIENTS.map(({ id }) => inspect(id, connection)),
    reconcile(ids: readonly McpClientId[], connection: McpConnection) {
      for (const id of ids) {
        // A failure is caught per agent, so the remaining ids still get their turn. It is only
        // logged and doesn't appear as the stored error in the status.
        try {
          setupOf(id).renew(connection);
        } catch (error) {
          console.warn(`[MCP] ${id} could not be brought up to date:`, messageOf(error));
        }
      }
    },
  };
}
