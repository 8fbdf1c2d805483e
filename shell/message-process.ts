import type { ChildProcess } from 'node:child_process';
import type { Duplex } from 'node:stream';
import { type Channel, Interrupted, openChannel } from '../server/ipc/channel.ts';
import type { HeldSession } from '../server/ipc/held-session.ts';
import type { MessageServices, ShellServices } from '../server/ipc/process-services.ts';
import { createSupervisor } from './supervisor.ts';

const ASK_EVERY_MS = 10_000;
/**
 * How many questions in a row may stay unanswered. A long save, or a locked folder, takes a part of
 * this time.
 */
const SILENCES_BEFORE_KILL = 3;
/**
 * How often a request is tried. There is a limit because the request itself may be what crashes the
 * process.
 */
const ATTEMPTS = 3;

interface MessageProcessOptions {
  /** Starts the process with a fourth pipe, which carries messages in both directions. */
  spawnMessageProcess(): ChildProcess;
  services: Omit<ShellServices, 'holdSession'>;
  onNotice?(text: string): void;
}

export type MessageProcess = ReturnType<typeof createMessageProcess>;

/** Keeps the process running that answers the page's requests and works on the library. */
export function createMessageProcess({
  spawnMessageProcess,
  services,
  onNotice,
}: MessageProcessOptions) {
  /**
   * The sign-in session. The shell keeps it, so that nobody has to sign in again after the process
   * has crashed.
   */
  let session: HeldSession = {};
  let channel: Channel<MessageServices> | undefined;

  const supervisor = createSupervisor({
    name: 'Messages',
    spawn: spawnMessageProcess,
    onNotice,
    async becomeReady(child) {
      const opened = openChannel<MessageServices>(child.stdio[3] as Duplex, {
        ...services,
        async holdSession(held: HeldSession) {
          session = held;
        },
      });
      channel = opened;
      // A process that has lost its message pipe can't do anything any more.
      opened.closed.then(() => child.kill('SIGKILL'));
      const failure = failureOf(child);
      await Promise.race([opened.other.resume(session).catch(() => failure), failure]);
      endWhenSilent(opened, child);
      return opened;
    },
    // When a process ends, its pipe closes some milliseconds before "exit" is reported.
    isUsable: (opened) => opened.isOpen(),
  });

  /** Repeats a request after a crash, if it never reached the process or may safely run twice. */
  async function call<Answer>(
    ask: (services: MessageServices) => Promise<Answer>,
    mayRepeat: boolean,
  ): Promise<Answer> {
    for (let attempt = 1; ; attempt += 1) {
      let wasAsked = false;
      try {
        const { other } = await supervisor.ensure();
        wasAsked = true;
        return await ask(other);
      } catch (error) {
        const isLost = !wasAsked || (mayRepeat && error instanceof Interrupted);
        if (!isLost || attempt === ATTEMPTS) throw error;
      }
    }
  }

  return {
    start: supervisor.ensure,

    async request(name: string, payload: Uint8Array, mayRepeat: boolean) {
      const passOn = ({ request }: MessageServices) => request({ name, bytes: payload });
      return (await call(passOn, mayRepeat)).bytes;
    },

    findPreview: (preview: { path: string; width: number }) =>
      call(({ findPreview }) => findPreview(preview), true),

    /** The number of generations that would be lost if the process ended now. */
    countUnrecoverable: async () =>
      channel?.isOpen() ? (await channel.other.countUnrecoverable()).count : 0,

    canvasClosed() {
      session = { ...session, isCanvasReady: false };
      if (channel?.isOpen()) channel.other.canvasClosed().catch(() => {});
    },

    /** Lets the process finish the page's last requests before it ends. */
    stop: () =>
      supervisor.stop(async (child) => {
        await channel?.other.finish().catch(() => {});
        child.kill();
      }),
  };
}

const failureOf = (child: ChildProcess) =>
  new Promise<never>((_, fail) => {
    child.once('error', fail);
    child.once('exit', (code) =>
      fail(new Error(`The process for the library ended before it was ready (code ${code})`)),
    );
  });

/** Kills a process that no longer answers, since the page would wait for it for ever. */
function endWhenSilent({ other, closed }: Channel<MessageServices>, child: ChildProcess) {
  let silences = 0;
  const timer = setInterval(() => {
    silences += 1;
    if (silences > SILENCES_BEFORE_KILL) child.kill('SIGKILL');
    other.ping().then(
      () => {
        silences = 0;
      },
      () => {},
    );
  }, ASK_EVERY_MS);
  closed.then(() => clearInterval(timer));
}
