import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import {
  type Caption,
  drawCaption,
  drawScene,
  nextTake,
  placeSideBySide,
  sizeOf,
} from './pictures.ts';
import type { Size } from './scene.ts';

interface ClipOrder extends Size, Caption {
  /** The id of the account that ordered the clip. Other accounts can't see it. */
  owner: string;
  seconds: number;
  /** Pictures or clips in Base64 with which the new clip begins. */
  sources: string[];
  /** Whether the clip has the shape of the first source, as when a clip is changed. */
  keepsShape?: boolean;
}

/** An order as it is saved. Drawing it again gives the same clip. */
interface Task extends ClipOrder {
  take: number;
}

export type Clips = ReturnType<typeof openClips>;

const run = promisify(execFile);
const FRAMES_A_SECOND = 24;

/**
 * Draws clips in the background. An order is saved before it is answered, and one that a restart
 * has interrupted is drawn again when its status is requested.
 */
export function openClips(folder: string) {
  mkdirSync(folder, { recursive: true });
  const drawing = new Set<string>();
  const failures = new Map<string, string>();
  const closing = new AbortController();

  const fileOf = (id: string, kind: string) => join(folder, `${id}.${kind}`);
  const ffmpeg = (...inputs: string[]) =>
    run(process.env.FFMPEG_PATH || 'ffmpeg', ['-v', 'error', '-y', ...inputs], {
      signal: closing.signal,
    });

  /** The picture itself, or the first frame of a clip. */
  async function firstFrame(id: string, source: string) {
    const file = fileOf(id, 'source');
    const frame = fileOf(id, 'frame.png');
    writeFileSync(file, Buffer.from(source, 'base64'));
    await ffmpeg('-i', file, '-frames:v', '1', frame);
    rmSync(file);
    const picture = readFileSync(frame);
    rmSync(frame);
    return picture;
  }

  /** Draws a clip that moves slowly across a scene, which is a little wider than the clip. */
  async function draw(id: string, order: Task) {
    const { seconds, sources, prompt, take, keepsShape } = order;
    const frames: Buffer[] = [];
    for (const source of sources) frames.push(await firstFrame(id, source));
    const { width, height } =
      keepsShape && frames[0] ? scaleTo(order, await sizeOf(frames[0])) : order;
    const wide = { width: Math.ceil(width * 1.2), height };
    const files = { scene: fileOf(id, 'scene.png'), caption: fileOf(id, 'caption.png') };
    writeFileSync(
      files.scene,
      await (frames.length ? placeSideBySide(wide, frames) : drawScene(wide, prompt, take)),
    );
    writeFileSync(files.caption, await drawCaption({ width, height }, order));

    // This filter repeats a picture that was decoded and converted once, while `-loop 1` would do both
    // for every frame.
    const still = `loop=-1:1,setpts=N/${FRAMES_A_SECOND}/TB`;
    const way = take % 2 ? `t/${seconds}` : `(1-t/${seconds})`;
    const filters = [
      `[0]format=yuv420p,${still},crop=${width}:${height}:(iw-ow)*${way}:0[moving]`,
      `[1]format=yuva420p,${still}[caption]`,
      '[moving][caption]overlay,format=yuv420p[out]',
    ];
    const part = fileOf(id, 'part.mp4');
    await ffmpeg(
      '-r',
      String(FRAMES_A_SECOND),
      '-i',
      files.scene,
      '-r',
      String(FRAMES_A_SECOND),
      '-i',
      files.caption,
      '-f',
      'lavfi',
      '-i',
      'sine=frequency=220,volume=0.05',
      '-filter_complex',
      filters.join(';'),
      '-map',
      '[out]',
      '-map',
      '2:a',
      '-t',
      String(seconds),
      '-c:v',
      'libx264',
      '-preset',
      'ultrafast',
      // More threads take longer in all for pictures that hardly change.
      '-threads',
      '1',
      '-c:a',
      'aac',
      '-movflags',
      '+faststart',
      part,
    );
    for (const file of Object.values(files)) rmSync(file);
    renameSync(part, fileOf(id, 'mp4'));
  }

  async function start(id: string, order: Task) {
    drawing.add(id);
    try {
      await draw(id, order);
    } catch (error) {
      if (!closing.signal.aborted) failures.set(id, `The sandbox could not draw: ${error}`);
    } finally {
      drawing.delete(id);
    }
  }

  return {
    order(order: ClipOrder) {
      const id = randomUUID();
      const task = { ...order, take: nextTake(order.prompt, order.sources) };
      writeFileSync(fileOf(id, 'json'), JSON.stringify(task));
      void start(id, task);
      return id;
    },

    look(id: string, owner: string) {
      if (!/^[\w-]+$/.test(id) || !existsSync(fileOf(id, 'json'))) return;
      const order: Task = JSON.parse(readFileSync(fileOf(id, 'json'), 'utf8'));
      if (order.owner !== owner) return;
      const { model } = order;
      const error = failures.get(id);
      if (error) return { model, status: 'failed', error } as const;
      if (existsSync(fileOf(id, 'mp4'))) return { model, status: 'completed' } as const;
      if (!drawing.has(id)) void start(id, order);
      return { model, status: 'in_progress' } as const;
    },

    read: (id: string) => readFileSync(fileOf(id, 'mp4')),
    close: () => closing.abort(),
  };
}

/** This shape in a size whose shorter side is that of the order. */
function scaleTo(order: Size, shape: Size): Size {
  const scale = Math.min(order.width, order.height) / Math.min(shape.width, shape.height);
  const even = (length: number) => 2 * Math.round((length * scale) / 2);
  return { width: even(shape.width), height: even(shape.height) };
}
