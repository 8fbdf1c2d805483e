import { flushCompileCache } from 'node:module';
import { Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { deliveryOf } from '../../shared/contracts/index.ts';
import type { ManagedMediaOptions } from '../../shared/managed-media/morlavex-managed-media.ts';
import { routeAllRequests } from '../utils/connections.ts';
import { followProxiesOfWindow } from '../utils/find-proxy.ts';
import { keepSecretsOutOfLog } from '../utils/secret-free-log.ts';
import { removeUnfinishedFiles } from '../utils/whole-file.ts';
import { openChannel } from './channel.ts';
import { createSessionHolder } from './held-session.ts';
import { createImageTools } from './image-tools/index.ts';
import { createManagedGenerations } from './managed-generations.ts';
import { createOutsideAgents } from './outside-agents.ts';
import { createPreviewFinder } from './preview-finder.ts';
import type { MessageServices, ShellServices } from './process-services.ts';
import { registerIpcHandlers } from './register-ipc-handlers.ts';

/** The file descriptor of the pipe to the shell. The first three are the standard streams. */
const SHELL_PIPE = 3;
const LAST_WORK_MS = 5000;

/**
 * Answers the requests of the page, which the shell passes on, until the shell closes. Running requests
 * are finished before the process exits, except for generations, which continue at the next start, and
 * downloads, which are cancelled.
 */
export async function answerMessages(
  libraryDir: string,
  userDataFolder: string,
  pollOptions?: Pick<ManagedMediaOptions, 'videoPollIntervalMs'>,
) {
  keepSecretsOutOfLog();
  followProxiesOfWindow();
  routeAllRequests();
  const underWay = new Set<Promise<unknown>>();
  const services: MessageServices = {
    async resume(earlier) {
      session.resume(earlier);
      outsideAgents.resume();
    },

    async request({ name, bytes }) {
      const answer = request(name, JSON.parse(new TextDecoder().decode(bytes)));
      if (deliveryOf(name)?.isAwaitedAtEnd) {
        underWay.add(answer);
        answer.finally(() => underWay.delete(answer));
      }
      return { bytes: new TextEncoder().encode(JSON.stringify(await answer)) };
    },

    findPreview: createPreviewFinder(libraryDir),
    countUnrecoverable: async () => ({
      count: managedGenerations.countUnrecoverable() + imageTools.countRunning(),
    }),
    canvasClosed: async () => outsideAgents.canvasClosed(),
    ping: async () => {},
    finish,
  };
  async function finish() {
    await Promise.race([Promise.all([...underWay, outsideAgents.stop()]), pause(LAST_WORK_MS)]);
    removeUnfinishedFiles();
    // The shell then ends this process with a signal, after which Node would save nothing.
    flushCompileCache();
  }
  const channel = openChannel<ShellServices>(new Socket({ fd: SHELL_PIPE }), services);
  const shell = channel.other;
  const session = createSessionHolder((held) => void shell.holdSession(held).catch(() => {}));
  const managedGenerations = createManagedGenerations(libraryDir, pollOptions);
  let isConnected = true;
  channel.closed.then(() => {
    isConnected = false;
  });
  const imageTools = createImageTools(
    libraryDir,
    () => session.current.cloudBaseUrl,
    () => isConnected,
  );
  const outsideAgents = createOutsideAgents({ shell, session, libraryDir, userDataFolder });
  const request = registerIpcHandlers({
    shell,
    session,
    managedGenerations,
    imageTools,
    libraryDir,
    userDataFolder,
    outsideAgentHandlers: outsideAgents.handlers,
  });

  // The pipe also closes when the shell crashes. The requests that it had sent are finished.
  await channel.closed;
  await finish();
  process.exit();
}
