import { hash } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../../../shared/services/paid-request.ts';
import { writeBeforeOrder } from '../../db/write-before-order.ts';
import { makeFolder, withFolderLock, writeFileAtomic } from '../../utils/files.ts';
import { tryToLock } from '../../utils/living-processes.ts';
import { requireRoomForPicture } from '../library/room-for-picture.ts';

/** The free space in bytes that an order needs: more than twice the size of the largest picture. */
const ROOM = 8 * 1024 * 1024;

const MADE_ELSEWHERE =
  'Another window of Morlavex is creating this already. Look at your assets in a moment.';
const INTERRUPTED = `Morlavex was closed while this picture was being made. ${MAY_HAVE_BEEN_CHARGED}`;

interface PaidPicture {
  libraryAssetsDir: string;
  /** Everything that the picture depends on. */
  wish: unknown;
  order(): Promise<Buffer>;
}

const running = new Map<string, Promise<Buffer>>();
/** Paid pictures that couldn't be written, because the disk was full. */
const unwritten = new Map<string, Buffer>();

/** The number of pictures that would be lost if the backend ended. */
export const countRunningPictures = () => running.size;

/**
 * Orders a picture after checking the free space and recording the order. Until `forget` is called, the
 * same request returns the same picture, so that it isn't paid again if a later step fails.
 */
export async function payForPicture({ libraryAssetsDir, wish, order }: PaidPicture) {
  const name = hash('sha256', JSON.stringify(wish));
  const folder = join(libraryAssetsDir, 'unfinished');
  const [record, file] = [join(folder, `${name}.order`), join(folder, `${name}.png`)];
  const forget = () => {
    unwritten.delete(name);
    for (const path of [file, record]) rmSync(path, { force: true });
  };

  async function make() {
    if (!existsSync(record)) await requireRoom(folder);
    const { lock, isKnown } = writeBeforeOrder(() => holdRecord(record));
    try {
      return await (isKnown ? findEarlier() : orderAndKeep()).finally(() => lock.close());
    } catch (error) {
      forget();
      throw error;
    }
  }

  async function findEarlier() {
    const made = unwritten.get(name) ?? (await readFile(file).catch(() => undefined));
    if (made) return made;
    throw new Failure(INTERRUPTED, { code: 'GENERATION_INTERRUPTED' });
  }

  async function orderAndKeep() {
    const picture = await order();
    try {
      writeFileAtomic(file, picture);
    } catch (error) {
      unwritten.set(name, picture);
      console.warn('[Assets] A paid picture is only in memory:', messageOf(error));
    }
    return picture;
  }

  const making = running.get(name) ?? make().finally(() => running.delete(name));
  running.set(name, making);
  return { picture: await making, forget };
}

async function requireRoom(folder: string) {
  makeFolder(folder);
  await requireRoomForPicture(folder, ROOM).catch((error) =>
    writeBeforeOrder(() => {
      throw error;
    }),
  );
}

/**
 * Locks the record of an order, which is created if there is none. The lock lasts as long as this
 * process works on the order, so that another one on the same library doesn't send it too.
 */
function holdRecord(record: string) {
  return withFolderLock(dirname(record), () => {
    const isKnown = existsSync(record);
    const lock = tryToLock(record);
    if (lock) return { lock, isKnown };
    throw new Failure(MADE_ELSEWHERE, { code: 'GENERATION_RUNNING', statusCode: 409 });
  });
}
