import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import sharp from 'sharp';
import { openClips } from '../gateway/clips.ts';
import { type Caption, drawPicture } from '../gateway/pictures.ts';
import type { Size } from '../gateway/scene.ts';
import { Answer, type Area, type Call, type Fields, Refusal } from '../http/call.ts';

export type MediaStudio = ReturnType<typeof openStudio>;

interface OrderState {
  status: 'in_progress' | 'completed' | 'failed';
  error?: string;
  /** Paths on this server; `addressOf` gives the whole address. */
  files: string[];
}
/** Reads the state of an ordered picture or clip. */
export type ReadOrderState = () => OrderState;

interface StoredFile {
  bytes: Buffer;
  type: string;
}

const OWNER = 'providers';

/**
 * Draws and stores the media of all providers until the server ends. Made and uploaded files are at
 * `/files/<name>` without a key, as on the providers' own file hosts.
 */
export function openStudio(dataDir: string) {
  const clips = openClips(join(dataDir, 'clips'));
  const files = new Map<string, StoredFile>();

  function keep(bytes: Buffer, type: string, name: string = randomUUID()) {
    files.set(name, { bytes, type });
    return `/files/${name}`;
  }

  function read(name: string): StoredFile | undefined {
    const [, id] = /^([\w-]+)\.mp4$/.exec(name) ?? [];
    if (id && clips.look(id, OWNER)?.status === 'completed') {
      return { bytes: clips.read(id), type: 'video/mp4' };
    }
    return files.get(name);
  }

  const area: Area = {
    routes: {
      'GET /files/:name': (call) => {
        call.notes.authorization = keyIn(call);
        const file = read(call.params.name ?? '');
        if (!file) throw new Refusal(404, 'No such file');
        return new Answer(file.bytes, { 'Content-Type': file.type });
      },
      'PUT /files/:name': async (call) => {
        const type = call.header('content-type');
        const bytes = await call.bytes();
        Object.assign(call.notes, {
          type,
          size: bytes.length,
          authorization: keyIn(call),
        });
        keep(bytes, type, call.params.name);
        return {};
      },
    },
  };

  return {
    area,
    keep,

    /** Reads a file by a path from `keep` or from a finished order. */
    open: (path: string) => read(path.replace('/files/', '')),

    /** The pictures and clips whose addresses appear in a request's fields. */
    sourcesIn(input: Fields) {
      return Object.values(input)
        .flat()
        .map((value) => /\/files\/([^/?]+)$/.exec(String(value))?.[1])
        .map((name) => (name ? read(name) : undefined))
        .filter((file) => file !== undefined && !file.type.startsWith('audio/'))
        .map((file) => file!.bytes);
    },

    paint(
      caption: Caption,
      size: Size,
      count = 1,
      sources: readonly Buffer[] = [],
    ): ReadOrderState {
      let work: OrderState = { status: 'in_progress', files: [] };
      const pictures = Array.from({ length: count }, () => drawPicture(size, caption, sources));
      Promise.all(pictures).then(
        (made) => {
          const names = made.map((picture) => keep(picture, 'image/png', `${randomUUID()}.png`));
          work = { status: 'completed', files: names };
        },
        (error) => {
          work = { status: 'failed', error: String(error), files: [] };
        },
      );
      return () => work;
    },

    film(
      caption: Caption,
      size: Size,
      seconds: number,
      sources: readonly Buffer[] = [],
    ): ReadOrderState {
      const pictures = sources.map((bytes) => bytes.toString('base64'));
      const id = clips.order({ owner: OWNER, ...caption, ...size, seconds, sources: pictures });
      return () => {
        const { status = 'failed', error = undefined } = clips.look(id, OWNER) ?? {};
        return { status, error, files: status === 'completed' ? [`/files/${id}.mp4`] : [] };
      };
    },

    close: () => clips.close(),
  };
}

/** The caller's key, recorded to test that files are requested without one. */
const keyIn = (call: Call) =>
  ['authorization', 'x-api-key', 'x-goog-api-key'].map((name) => call.header(name)).join('');

/** The whole address of a path on this server, with the host that the caller used. */
export const addressOf = (call: Call, path: string) => `http://${call.header('host')}${path}`;

/** The ratio of width to height, from "16:9" or "1536x1024". */
function ratioOf(text: unknown, otherwise: number) {
  const [width, height] = String(text).split(/[:x]/).map(Number);
  return width && height ? width / height : otherwise;
}

/** The shape of a picture as it is seen, such as "3024x4032". Undefined for clips. */
export async function shapeOf(picture: Buffer) {
  const read = await sharp(picture)
    .metadata()
    .catch(() => undefined);
  return read && `${read.autoOrient.width}x${read.autoOrient.height}`;
}

const even = (length: number) => Math.max(16, Math.round(length / 2) * 2);

/** The size of a picture. "1K" means as many pixels as a square with a side of 1024. */
export function pictureSize(aspectRatio: unknown, resolution: unknown = '1K'): Size {
  const side = 1024 * (Number.parseFloat(/([\d.]+)k/i.exec(String(resolution))?.[1] ?? '') || 1);
  const root = Math.sqrt(ratioOf(aspectRatio, 1));
  return { width: even(side * root), height: even(side / root) };
}

const SHORT_SIDES: Record<string, number> = { '2k': 1440, '4k': 2160 };

/** The size of a clip. "720p" is the length of its shorter side. */
export function clipSize(aspectRatio: unknown, resolution: unknown = '720p'): Size {
  const name = String(resolution).toLowerCase();
  const short = SHORT_SIDES[name] ?? (Number.parseInt(name, 10) || 720);
  const ratio = ratioOf(aspectRatio, 16 / 9);
  return ratio < 1
    ? { width: even(short), height: even(short / ratio) }
    : { width: even(short * ratio), height: even(short) };
}
