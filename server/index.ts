/*
 * Starts the backend process. With a capability token it first ties its life to the standard
 * input; then buildParts opens the database and the stores and connects the services, and
 * startServer takes the port. Work on stored jobs and agent runs begins only once the server
 * listens. A failure while building the parts or taking the port goes to fail, which prints one
 * line and exits with code 1.
 */
import './load-environment.ts';
import { join } from 'node:path';
import { messageOf } from '../shared/failure.ts';
import { createApp } from './app.ts';
import { createAppLocals } from './app-locals.ts';
import { APPLICATION_FOLDER, configFolder } from './application-folder.ts';
import { readBrowserKey } from './browser-access.ts';
import { openDatabase } from './db/database.ts';
import { createGenerationJobs } from './db/generation-jobs.ts';
import { createNewAgentChatRepository } from './db/new-agent-chat.ts';
import { warnOfMissingKeys } from './missing-keys.ts';
import { createAutomaticTakeReview } from './new-agent/state/automatic-take-review.ts';
import { createGenerationLedgerProjection } from './new-agent/state/generationLedgerProjection.ts';
import { openAgentStores } from './new-agent/store/agent-stores.ts';
import { makeAutomaticTakeReview } from './new-agent/tools/take-review.ts';
import { createGenerationService } from './services/generation/index.ts';
import { GENERATION_PROVIDERS } from './services/generation/provider-table.ts';
import { createLibraryFolders, resolveLibraryDir } from './services/library/library-dir.ts';
import { startServer } from './start-server.ts';
import { followProxiesOfWindow } from './utils/find-proxy.ts';
import { joinLivingProcesses } from './utils/living-processes.ts';
import { runAtExit } from './utils/run-program.ts';
import { keepSecretsOutOfLog } from './utils/secret-free-log.ts';

const { env } = process;
keepSecretsOutOfLog();

try {
  if (env.MORLAVEX_BACKEND_CAPABILITY_TOKEN) {
    endWithTheShell();
    followProxiesOfWindow();
  }
  const parts = buildParts();
  // An empty PORT also falls back to 3001. The text "0" is not empty, so it stays and lets the
  // system choose a port.
  const port = Number(env.PORT || 3001);
  // A port that is taken is reported by an event after this call has returned, so the surrounding
  // try can't catch it.
  const server = startServer(createApp(parts), port, parts.browserKey).once('error', fail);
  // Start working on jobs only now: while the port was taken, another backend may still have been
  // working on them.
  server.once('listening', () => {
    // Loaded only now, since it takes a while.
    import('./utils/connections.ts').then(({ routeAllRequests }) => routeAllRequests());
    parts.agentStores.begin();
    // Node runs exit handlers synchronously and waits for no promise, so close must finish its
    // writing before it returns.
    process.once('exit', parts.agentStores.close);
    runAtExit(parts.generations.noteOrderlyEnd);
    // Runs left active need the agent now, not at its first use, because the watch for stale runs
    // starts when it is opened. Nothing waits for the promise.
    if (parts.agentStores.runs.activeRuns().length) void parts.openNewAgent();
    const { stop } = parts.generations.startGenerationRecoveryReconciliation(parts.appLocals);
    server.once('close', stop);
  });
} catch (error) {
  fail(error);
}

function buildParts() {
  const pageDir = env.NODE_ENV === 'production' ? join(APPLICATION_FOLDER, 'dist') : undefined;
  const windowToken = env.MORLAVEX_BACKEND_WINDOW_TOKEN;
  const libraryDir = resolveLibraryDir(join(APPLICATION_FOLDER, 'library'));
  // Code that reads the variable later, and programs that inherit the environment, get the
  // resolved folder.
  env.LIBRARY_DIR = libraryDir;
  createLibraryFolders(libraryDir);
  const database = openDatabase(libraryDir);
  const generationJobs = createGenerationJobs(database);
  const agentStores = openAgentStores(libraryDir);
  // Has to exist before the generation service, which passes each saved job to it.
  const generationLedger = createGenerationLedgerProjection({
    jobs: generationJobs,
    states: agentStores.states,
  });
  warnOfMissingKeys(GENERATION_PROVIDERS);
  const generations = createGenerationService({
    jobs: generationJobs,
    processes: joinLivingProcesses(libraryDir),
    onJobSaved: generationLedger.projectGenerationJobToAgentLedger,
    onCompleted: createAutomaticTakeReview(agentStores.states, makeAutomaticTakeReview),
  });
  const appLocals = createAppLocals({ libraryDir, configDir: configFolder() });
  // The agent and the MCP tools get these same objects, so they work on the same jobs and stores
  // as the HTTP routes.
  const common = { libraryDir, generationJobs, agentStores, generations, appLocals };
  return {
    ...common,
    openNewAgent: loadWhenUsed(async () => {
      const { createNewAgent } = await import('./new-agent/index.ts');
      const newAgentChatRepository = createNewAgentChatRepository(database);
      const agent = createNewAgent({ ...common, generationLedger, newAgentChatRepository });
      agent.watchForStaleRuns();
      return agent;
    }),
    openMcpTools: loadWhenUsed(async () => {
      const { createMcpTools } = await import('./mcp/tools/index.ts');
      return createMcpTools({ ...common, configDir: configFolder() });
    }),
    pageDir,
    capabilityToken: env.MORLAVEX_BACKEND_CAPABILITY_TOKEN,
    windowToken,
    // Without a shell, the page is used in a browser.
    browserKey: pageDir && !windowToken ? readBrowserKey(configFolder()) : undefined,
    pageUrl: env.MORLAVEX_PAGE_URL,
  };
}

/**
 * Loads a part of the backend when it is first used, so that the modules for agents don't delay the
 * start.
 */
function loadWhenUsed<Part>(open: () => Promise<Part>) {
  // Keeps the promise and not its result, so two requests that come during the loading share one
  // part instead of creating two.
  let part: Promise<Part> | undefined;
  return () => {
    part ??= open();
    return part;
  };
}

/** Ends the backend when its standard input closes, which also happens when the shell is killed. */
function endWithTheShell() {
  // Without resume the input would stay paused, its end would never be read, and close would not
  // come. process.exit still runs the exit handlers, so the agent stores are closed on this path
  // too.
  process.stdin.once('close', () => process.exit()).resume();
}

/**
 * Prints the message without a stack trace. A taken port gets its own text, which names 3001 when
 * PORT is not set.
 */
function fail(error: unknown) {
  const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
  const reason = isTaken ? `Port ${env.PORT || 3001} is already in use.` : messageOf(error);
  console.error(`[Startup] The backend cannot start. ${reason}`);
  process.exit(1);
}
