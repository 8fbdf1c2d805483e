/*
 * Runs both ends of a channel in one process, joined by an in-memory pipe. The far end offers the
 * three services and the near end, which offers none itself, calls them. One test varies the size
 * of the chunks that carry the messages, the other destroys the near end while a question is open.
 */
import { Duplex } from 'node:stream';
import { expect, test } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import { openChannel } from './channel.ts';

interface Echo {
  echo(given: { text?: string; bytes?: Uint8Array }): Promise<{ text: string; bytes?: Uint8Array }>;
  fail(): Promise<void>;
  wait(): Promise<void>;
}

/** Connects two ends of a pipe that splits everything into chunks of this many bytes. */
function connect(pieces: number) {
  const makeEnd = (other: () => Duplex) =>
    new Duplex({
      read() {},
      write(chunk: Buffer, _encoding, done) {
        // With pieces of 7, a 12-byte header is pushed as 7 and then 5 bytes, so the reader has to
        // put it together again.
        for (let at = 0; at < chunk.length; at += pieces) {
          other().push(Buffer.from(chunk.subarray(at, at + pieces)));
        }
        done();
      },
    });
  // The arrow looks up `far` only when something is written, so it may name a constant that is
  // assigned on the next line.
  const near: Duplex = makeEnd(() => far);
  const far: Duplex = makeEnd(() => near);
  const services: Echo = {
    echo: async ({ text = '', bytes }) => ({ text: `${text}!`, bytes }),
    async fail() {
      throw new Failure('No such thing', { code: 'NOT_FOUND', statusCode: 404 });
    },
    // Never settles, so the question stays open until the pipe closes.
    wait: () => new Promise(() => {}),
  };
  openChannel(far, services);
  return { near, ...openChannel<Echo>(near, {}) };
}

test.each([1, 7, 100_000])(
  'questions and answers find each other in pieces of %i',
  async (size) => {
    const { other } = connect(size);
    // An index above 255 wraps, so 256 is stored as 0 and every byte value occurs at least once.
    const bytes = Uint8Array.from({ length: 300 }, (_, index) => index);
    const [first, second] = await Promise.all([
      other.echo({ text: 'Größe', bytes }),
      other.echo({ text: 'b' }),
    ]);
    expect(first).toEqual({ text: 'Größe!', bytes: Buffer.from(bytes) });
    expect(second).toEqual({ text: 'b!' });
    // Cloning the bytes copies their whole buffer, so it must not be a large shared one.
    expect(first.bytes?.buffer.byteLength).toBeLessThan(400);
    await expect(other.fail()).rejects.toMatchObject({
      message: 'No such thing',
      code: 'NOT_FOUND',
      statusCode: 404,
    });
  },
);

test('what is not answered when the pipe closes was interrupted, and so is all that comes later', async () => {
  const { near, other, isOpen, closed } = connect(100);
  const answer = other.wait();
  near.destroy();
  // Destroying a stream emits its close event only later, so the second question is still accepted
  // and then rejected together with the first.
  for (const lost of [answer, other.echo({})]) {
    await expect(lost).rejects.toMatchObject({ code: 'INTERRUPTED' });
  }
  await closed;
  expect(isOpen()).toBe(false);
});
