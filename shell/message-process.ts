import type { ChildProcess } from 'node:child_process';
import type { Duplex } from 'node:stream';
import { type Channel, Interrupted, openChannel } from '../server/ipc/channel.ts';
import type { HeldSession } from '../server/ipc/held-session.ts';
import type { MessageServices, ShellServices } from '../server/ipc/process-services.ts';
import { createSupervisor } from './supervisor.ts';

const ASK_EVERY_MS = 10_000;
/** A long save or a locked folder takes a part of this. */
const SILENCES_BEFORE_KILL = 3;
/** The request itself may be what ends the process. */
const ATTEMPTS = 3;

interface MessageProcessOptions {
  /** Starts the process with a fourth pipe, to both sides. */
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
  /** Lives here, since a crash would make the successor ask people to sign in again. */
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
      // A process without its pipe is of no use to anybody.
      opened.closed.then(() => child.kill('SIGKILL'));
      const failure = failureOf(child);
      await Promise.race([opened.other.resume(session).catch(() => failure), failure]);
      endWhenSilent(opened, child);
      return opened;
    },
    // The pipe closes some milliseconds before the end is reported.
    isUsable: (opened) => opened.isOpen(),
  });

  /** Calls again, after a crash, what may be done twice or never reached the process. */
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

    /** How many generations would be lost with the process. */
    countWithoutTask: async () =>
      channel?.isOpen() ? (await channel.other.countWithoutTask()).count : 0,

    canvasClosed() {
      session = { ...session, isCanvasReady: false };
      if (channel?.isOpen()) channel.other.canvasClosed().catch(() => {});
    },

    /** What the page sent last is still done. */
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

/** One that hangs would leave the page waiting for ever. */
function endWhenSilent({ other, closed }: Channel<MessageServices>, child: ChildProcess) {
  let silences = 0;
  const timer = setInterval(() => {
    silences += 1;
    if (silences > SILENCES_BEFORE_KILL) child.kill('SIGKILL');
    other.giveSignOfLife().then(
      () => {
        silences = 0;
      },
      () => {},
    );
  }, ASK_EVERY_MS);
  closed.then(() => clearInterval(timer));
}
