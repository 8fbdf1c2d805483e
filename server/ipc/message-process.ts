import { Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { deliveryOf } from '../../shared/contracts/index.ts';
import type { ManagedMediaOptions } from '../../shared/managed-media/morlavex-managed-media.ts';
import { keepSecretsOutOfLog } from '../utils/secret-free-log.ts';
import { openChannel } from './channel.ts';
import { createSessionHolder } from './held-session.ts';
import { createImageTools } from './image-tools/index.ts';
import { createManagedGenerations } from './managed-generations.ts';
import { createOutsideAgents } from './outside-agents.ts';
import { createPreviewFinder } from './preview-finder.ts';
import type { MessageServices, ShellServices } from './process-services.ts';
import { registerIpcHandlers } from './register-ipc-handlers.ts';

/** The pipe to the shell, after the three standard streams. */
const SHELL_PIPE = 3;
const LAST_WORK_MS = 5000;

/**
 * Answers the page's requests, which the shell passes on, for as long as there is a shell. Whatever
 * was asked is still done then; only generations are left to the next start, and downloads end.
 */
export async function answerMessages(
  libraryDir: string,
  userDataFolder: string,
  pollOptions?: Pick<ManagedMediaOptions, 'videoPollIntervalMs'>,
) {
  keepSecretsOutOfLog();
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
    countWithoutTask: async () => ({
      count: managedGenerations.countWithoutTask() + imageTools.countRunning(),
    }),
    canvasClosed: async () => outsideAgents.canvasClosed(),
    giveSignOfLife: async () => {},
    finish,
  };
  async function finish() {
    await Promise.race([Promise.all([...underWay, outsideAgents.stop()]), pause(LAST_WORK_MS)]);
  }
  const channel = openChannel<ShellServices>(new Socket({ fd: SHELL_PIPE }), services);
  const shell = channel.other;
  const session = createSessionHolder((held) => void shell.holdSession(held).catch(() => {}));
  const managedGenerations = createManagedGenerations(libraryDir, pollOptions);
  let isHeard = true;
  channel.closed.then(() => {
    isHeard = false;
  });
  const imageTools = createImageTools(
    libraryDir,
    () => session.current.cloudBaseUrl,
    () => isHeard,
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

  // A killed shell closes the pipe as well, and what it had sent before is still done.
  await channel.closed;
  await finish();
  process.exit();
}
