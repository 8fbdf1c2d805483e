import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { crc32, deflateSync } from 'node:zlib';
import type { Metadata } from 'sharp';
import { openPicture } from './pictures.ts';

const TIMEOUT_MS = 60_000;
/**
 * The length of a PNG file's signature and first chunk, after which other chunks can be inserted.
 */
const AFTER_HEADER = 33;

/**
 * Converts a HEIC photo, as iPhones take them, to PNG: upright and with its colour profile. `sharp`
 * can't decode HEIC, and the decoder used here takes seconds, so it runs in a worker thread.
 */
export async function readHeic(path: string, { icc, hasAlpha }: Metadata) {
  const worker = new Worker(new URL('./heic-worker.ts', import.meta.url), { workerData: path });
  try {
    const [{ data, width, height }] = await once(worker, 'message', {
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    const raw = { width, height, channels: 4 } as const;
    const picture = await openPicture(data, { raw });
    if (!hasAlpha) picture.removeAlpha();
    const png = await picture.png({ compressionLevel: 1 }).toBuffer();
    if (!icc) return png;
    return Buffer.concat([
      png.subarray(0, AFTER_HEADER),
      pngChunk('iCCP', Buffer.concat([Buffer.from('profile\0\0'), deflateSync(icc)])),
      png.subarray(AFTER_HEADER),
    ]);
  } finally {
    await worker.terminate();
  }
}

function pngChunk(name: string, content: Buffer) {
  const body = Buffer.concat([Buffer.from(name), content]);
  const chunk = Buffer.alloc(body.length + 8);
  chunk.writeUInt32BE(content.length);
  body.copy(chunk, 4);
  chunk.writeUInt32BE(crc32(body), body.length + 4);
  return chunk;
}
