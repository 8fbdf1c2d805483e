import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import type {
  McpAgentStatus,
  McpCanvasRequest,
  McpClientId,
  McpConnection,
  McpHostState,
} from '../../../shared/mcp/types.ts';
import type { ToolCallServices } from './backend-calls.ts';
import { createCanvasRequests } from './canvas-requests.ts';
import { createMorlavexMcpServer, type MorlavexMcpServer } from './http-endpoint.ts';
import {
  isMcpClientId,
  loadMcpSettings,
  type McpSettings,
  saveMcpSettings,
  withNewToken,
} from './mcp-settings.ts';
import { createToolCalls } from './tool-calls.ts';
import { getMorlavexMcpTools } from './tool-catalogue.ts';

/** Adds our server to the configuration of other agents and removes it. */
export interface McpClientManager {
  list(connection: McpConnection): Promise<McpAgentStatus[]>;
  /** Fails with a message that the person can read. */
  set(id: McpClientId, enabled: boolean, connection: McpConnection): Promise<McpAgentStatus>;
  /** Updates the connection of each agent. A failure appears in the agent's status in `list`. */
  reconcile(ids: readonly McpClientId[], connection: McpConnection): Promise<void>;
}

export interface DesktopMcpOptions
  extends Pick<ToolCallServices, 'libraryDir' | 'getAccountId' | 'callBackend'> {
  configDir: string;
  skillPath: string;
  /** The port as it was configured, which may be text that isn't a number. */
  port: string | number;
  pushToPage(request: McpCanvasRequest): Promise<{ isDelivered: boolean }>;
  /** `formerTokens` gives the hashes of tokens that were replaced or lost. */
  createClientManager(formerTokens: () => readonly string[]): McpClientManager;
  installSkill(): { path: string };
}

export type DesktopMcp = ReturnType<typeof createDesktopMcp>;

/** The MCP server for other agents, with its settings and its connection to the canvas. */
export function createDesktopMcp({ configDir, skillPath, ...options }: DesktopMcpOptions) {
  const path = join(configDir, 'mcp.json');
  const port = Number(options.port);
  const loaded = loadMcpSettings(path);
  let settings: McpSettings = loaded.settings;
  let error = loaded.isLost
    ? 'MCP settings could not be loaded. A new connection will be created.'
    : '';
  let server: MorlavexMcpServer | undefined;
  let isStopped = false;
  let configuring: Promise<unknown> = Promise.resolve();

  const canvas = createCanvasRequests(options.pushToPage);
  const callTool = createToolCalls({ ...options, canvas, isStopped: () => isStopped });
  const clients = options.createClientManager(() => settings.formerTokens);

  const connection = (): McpConnection => ({
    token: settings.token,
    url: server?.status().url ?? `http://127.0.0.1:${port}/mcp`,
  });

  async function state(): Promise<McpHostState> {
    const agents = await clients.list(connection());
    const status = server?.status();
    return {
      enabled: true,
      token: settings.token,
      enabledAgents: settings.enabledAgents,
      port: status?.port ?? port,
      running: status?.running ?? false,
      url: connection().url,
      agents,
      connected: canvas.isReady(),
      ...(error && { error }),
    };
  }

  function change(next: Partial<McpSettings> = {}) {
    const changed = { ...settings, ...next };
    saveMcpSettings(path, changed);
    settings = changed;
  }

  async function startListener() {
    if (isStopped || server) return;
    try {
      const starting = createMorlavexMcpServer({
        token: settings.token,
        port,
        callTool,
        tools: getMorlavexMcpTools(),
        skillText: readFileSync(skillPath, 'utf8'),
      });
      await starting.start();
      server = starting;
      await clients.reconcile(settings.enabledAgents, connection());
      error = '';
    } catch (cause) {
      console.error('[MCP] could not start:', cause);
      error =
        (cause as NodeJS.ErrnoException).code === 'EADDRINUSE'
          ? `Port ${port} is already in use. Close the other Morlavex MCP instance and restart Morlavex.`
          : 'Morlavex MCP could not start. Restart Morlavex to retry.';
    }
  }

  /** Runs one change of the settings after the other, even when the one before failed. */
  function configure(work: () => Promise<unknown>) {
    const result = configuring.then(work);
    configuring = result.catch(() => {});
    return result;
  }

  async function start() {
    try {
      change();
    } catch (cause) {
      // Agents that already have the token must still be able to connect when the disk is full.
      console.error('[MCP] the settings could not be saved:', cause);
    }
    await startListener();
  }

  return {
    /** Answers nothing, since the state would take the configuration files of all agents. */
    start: () => configure(start),
    canvasClosed: () => canvas.setReady(false),

    async stop() {
      isStopped = true;
      canvas.rejectPending('Morlavex is closing.');
      await configuring;
      await server?.stop();
    },

    /** The requests of the page's MCP settings and canvas. */
    handlers: {
      'mcp-state': state,

      async 'mcp-configure'({ enabled }: Record<string, unknown>) {
        if (typeof enabled !== 'boolean') throw new Failure('enabled must be a boolean');
        return configure(start).then(state);
      },

      async 'mcp-set-agent'({ id, enabled }: Record<string, unknown>) {
        if (!isMcpClientId(id) || typeof enabled !== 'boolean') {
          throw new Failure('Choose a valid agent and enabled state.');
        }
        return configure(async () => {
          if (enabled) await startListener();
          if (enabled && !server?.status().running) {
            throw new Failure('Morlavex MCP is not running. Restart Morlavex to retry.');
          }
          await clients.set(id, enabled, connection());
          const others = settings.enabledAgents.filter((other) => other !== id);
          change({ enabledAgents: enabled ? [...others, id] : others });
        }).then(state);
      },

      'mcp-rotate-token': () =>
        configure(async () => {
          const agents = await clients.list(connection());
          const installed = agents.flatMap((agent) => (agent.installed ? agent.id : []));
          const enabledAgents = [...new Set([...settings.enabledAgents, ...installed])];
          change(withNewToken({ ...settings, enabledAgents }));
          canvas.rejectPending('MCP connection token replaced.');
          await server?.stop();
          server = undefined;
          await startListener();
        }).then(state),

      'mcp-install-skill': async () => options.installSkill(),

      async 'mcp-ready'({ ready }: Record<string, unknown>) {
        canvas.setReady(ready === true);
        return { ok: true as const };
      },

      'mcp-claim': async ({ id }: Record<string, unknown>) => ({ ok: canvas.claim(id) }),

      async 'mcp-reply'({ id, result }: Record<string, unknown>) {
        canvas.reply(id, fieldsOf(result));
        return { ok: true as const };
      },
    },
  };
}
