/*
 * Starts one server for outside agents and passes the page's requests on to it. The timer and the
 * handlers all go through `open`, which keeps the promise of the first start, so simultaneous
 * callers wait for the same server. Tool calls take the opposite direction: `callBackend` sends
 * them to the backend with its capability token. Whether a canvas is ready is kept in the session,
 * where `start` and `resume` read it.
 */
import { join } from 'node:path';
import { Failure } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import type { McpBackendToolRequest, McpOutcome } from '../../shared/mcp/types.ts';
import { APPLICATION_FOLDER } from '../application-folder.ts';
import type { DesktopMcp } from '../mcp/endpoint/index.ts';
import type { SessionHolder } from './held-session.ts';
import type { ShellServices } from './process-services.ts';

interface Dependencies {
  shell: Pick<ShellServices, 'backendAddress' | 'backendCapability' | 'pushToPage'>;
  session: SessionHolder;
  libraryDir: string;
  userDataFolder: string;
}

/**
 * Production and development use different ports, so both can run on one computer.
 */
const PORT = 31_415;
const DEVELOPMENT_PORT = 31_416;
/**
 * When the server for outside agents starts if no canvas is opened. Earlier, it would delay the window.
 */
const START_AFTER_MS = 5000;

export type OutsideAgents = ReturnType<typeof createOutsideAgents>;

/** Runs the server for outside agents. It starts with the first canvas or after a few seconds. */
export function createOutsideAgents({ shell, session, libraryDir, userDataFolder }: Dependencies) {
  let host: Promise<DesktopMcp> | undefined;
  // `unref` keeps this timer from holding the process open by itself.
  const timer = setTimeout(() => open().catch(reportFailure), START_AFTER_MS).unref();

  function open() {
    // Stores the promise before the server is ready, so a second call during the start doesn't
    // create another one.
    host ??= start();
    return host;
  }

  async function start() {
    // A request may have come before the timer, which then has nothing left to do.
    clearTimeout(timer);
    // The modules are imported here so that they are loaded only when the server is needed.
    const [{ createDesktopMcp }, { createMcpClientThread }, { installMorlavexSkill }] =
      await Promise.all([
        import('../mcp/endpoint/index.ts'),
        import('../mcp/agents/client-thread.ts'),
        import('../mcp/agents/install-skill.ts'),
      ]);
    const skillPath = join(APPLICATION_FOLDER, 'resources/morlavex-mcp/SKILL.md');
    const opened = createDesktopMcp({
      libraryDir,
      skillPath,
      callBackend,
      configDir: join(userDataFolder, 'config'),
      port:
        process.env.APP_ENV === 'production'
          ? PORT
          : process.env.MORLAVEX_MCP_PORT || DEVELOPMENT_PORT,
      // Reads the session at each call, so a change of account takes effect without a new server.
      getAccountId: () => session.current.account?.id ?? '',
      pushToPage: (payload) => shell.pushToPage({ name: 'onMcpCanvasRequest', payload }),
      createClientManager: createMcpClientThread,
      installSkill: () => installMorlavexSkill({ skillPath }),
    });
    // After a crash of the previous process, the page is already open.
    if (session.current.isCanvasReady) await opened.handlers['mcp-ready']({ ready: true });
    // Isn't awaited, so the handlers can be used while the server starts. A failed start is only
    // logged.
    opened.start().catch(reportFailure);
    return opened;
  }

  async function callBackend(request: McpBackendToolRequest, signal: AbortSignal) {
    // Stands outside the `try`, so a failure to get the address or token keeps its own message.
    const [{ baseUrl }, { token }] = await Promise.all([
      shell.backendAddress(),
      shell.backendCapability(),
    ]);
    try {
      const response = await fetch(`${baseUrl}/api/internal/mcp/tool`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', 'X-Morlavex-Backend-Capability': token },
        body: JSON.stringify(request),
        signal,
      });
      // A body that isn't JSON throws here and is treated like a lost connection.
      const answer = (await response.json()) as McpOutcome;
      // An answer with an `error` is passed on whatever its status, so the agent learns the
      // reason.
      if (response.ok || answer.error) return answer;
    } catch (cause) {
      // The tool may have run anyway. The empty message makes the agent read the advice for that case.
      throw new Failure('', { cause });
    }
    // Thrown after the `try`, because the `catch` above would replace this message with an empty
    // one.
    throw new Failure('MCP backend request failed');
  }

  type HostHandlers = DesktopMcp['handlers'];
  type Ask<Name extends keyof HostHandlers> = (
    payload: Record<string, unknown>,
  ) => Promise<Awaited<ReturnType<HostHandlers[Name]>>>;
  // Opens the server before passing on the payload, so any of these requests can be the one that
  // starts it.
  const ask = <Name extends keyof HostHandlers>(name: Name): Ask<Name> =>
    (async (payload) => (await open()).handlers[name](payload)) as Ask<Name>;

  const handlers = {
    'mcp-state': ask('mcp-state'),
    'mcp-configure': ask('mcp-configure'),
    'mcp-set-agent': ask('mcp-set-agent'),
    'mcp-rotate-token': ask('mcp-rotate-token'),
    'mcp-install-skill': ask('mcp-install-skill'),
    'mcp-ready'(payload: Record<string, unknown>) {
      // Changed before the server is opened, so that a start caused by this request already sees
      // the new state.
      session.change({ isCanvasReady: payload.ready === true });
      return ask('mcp-ready')(payload);
    },
    'mcp-claim': ask('mcp-claim'),
    'mcp-reply': ask('mcp-reply'),
  } satisfies Partial<Handlers>;

  return {
    handlers,

    /** Starts the server again after a crash if the page has an open canvas. */
    resume() {
      // Without an open canvas, the timer still starts the server later.
      if (session.current.isCanvasReady) open().catch(reportFailure);
    },

    async canvasClosed() {
      session.change({ isCanvasReady: false });
      // If no server was requested, `host` is undefined and there is nothing to tell.
      (await host)?.canvasClosed();
    },

    async stop() {
      // Otherwise a stop within the first five seconds could be followed by a start.
      clearTimeout(timer);
      await (await host)?.stop();
    },
  };
}

const reportFailure = (error: unknown) =>
  console.error('[MCP] the way for outside agents is closed:', error);
