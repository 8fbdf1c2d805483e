/*
 * Makes the media that stand on the canvas before a test begins, and wraps them into nodes.
 * Pictures come from sharp and clips from ffmpeg, and both end up as base64 data URLs. One shared
 * counter gives each picture its colour and each clip its note, so that two results of the same
 * shape still differ. Rendered clips are kept by shape, and only the note at their end is new on
 * each call. The last function places everything in columns and also returns the sounds by name.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import type { ClipMeasures } from '../../shared/models/source-settings.ts';
import type { NodePatch, NodeType } from '../../shared/workflow-node.ts';
import { makeNode } from '../kit/make-node.ts';

const SHAPES: Record<string, [width: number, height: number]> = {
  upright: [90, 160],
  wide: [160, 90],
  square: [120, 120],
  phone: [90, 120],
};
export type Shape = keyof typeof SHAPES;

/**
 * Width and height are as the clip is shown. The phone clip is encoded as 1280x720 and turned
 * afterwards. The order of the entries decides the row of each film.
 */
const CLIPS: Record<string, ClipMeasures> = {
  phone: { width: 720, height: 1280, seconds: 6 },
  upright: { width: 720, height: 1280, seconds: 8 },
  wide: { width: 1280, height: 720, seconds: 5 },
  square: { width: 480, height: 480, seconds: 3 },
  long: { width: 1920, height: 1080, seconds: 24 },
};

let made = 0;
/** A colour that no other medium has. */
function nextColour() {
  made += 1;
  // The first call gives #012345 and the second #02468a. The remainder keeps the number within six
  // hex digits, and as the factor is odd, no colour returns before 16,777,216 steps.
  return `#${((made * 0x01_23_45) % 0x1_00_00_00).toString(16).padStart(6, '0')}`;
}

/** Draws a small picture of its own, which the window shows and every service takes. */
export async function drawPicture(shape: string) {
  const [width, height] = SHAPES[shape]!;
  const background = nextColour();
  if (shape === 'phone') {
    // Phones store upright photos lying on their side, with a note how to turn them.
    const create = { width: height, height: width, channels: 3 as const, background };
    // Orientation 6 asks the viewer for a quarter turn clockwise, so the 120x90 pixels stored here
    // appear as 90x120.
    const bytes = await sharp({ create }).withMetadata({ orientation: 6 }).jpeg().toBuffer();
    return `data:image/jpeg;base64,${bytes.toString('base64')}`;
  }
  const create = { width, height, channels: 3 as const, background };
  const bytes = await sharp({ create }).png({ compressionLevel: 1 }).toBuffer();
  return `data:image/png;base64,${bytes.toString('base64')}`;
}

/** Notes in a clip that it is shown upright: phones film lying on their side. */
function turnUpright(film: Buffer, width: number) {
  // In a version 0 track header the matrix begins 44 bytes after the box's type name, behind the
  // times, the track id, the duration and the volume.
  const matrix = film.indexOf('tkhd') + 44;
  // A stored point (x, y) is shown at (width - y, x), so the shift by width brings the turned
  // picture back into view. The last entry is 0x4000 because that place has 30 fraction bits, not
  // 16: times 0x10000 it gives 1.0.
  const quarterTurn = [0, 1, 0, -1, 0, 0, width, 0, 0x40_00];
  for (const [place, value] of quarterTurn.entries()) {
    film.writeInt32BE(value * 0x1_00_00, matrix + place * 4);
  }
  return film;
}

const films = new Map<string, Buffer>();

/** Films a clip of its own. Its measures stand at its end, where the services of the tests read them. */
export function filmClip(shape: string) {
  const { width, height, seconds } = CLIPS[shape]!;
  if (!films.has(shape)) {
    // The process id keeps test processes that run side by side from writing to the same file.
    const file = join(tmpdir(), `changed-minds-${process.pid}-${shape}.mp4`);
    const source = [
      '-f',
      'lavfi',
      '-i',
      `color=navy:size=${shape === 'phone' ? `${height}x${width}` : `${width}x${height}`}:rate=4:duration=${seconds}`,
    ];
    const codec = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p'];
    execFileSync('ffmpeg', ['-v', 'error', '-y', ...source, ...codec, file]);
    const film = readFileSync(file);
    films.set(shape, shape === 'phone' ? turnUpright(film, width) : film);
  }
  made += 1;
  const note = `free${made} ${width}x${height}x${seconds}`;
  // An MP4 box begins with its length in four bytes, these four included, and then its type.
  // "free" is a type that players skip. The note "free7 720x1280x8" has 16 characters, so the last
  // byte is 20.
  const size = Buffer.from([0, 0, 0, note.length + 4]);
  const film = Buffer.concat([films.get(shape)!, size, Buffer.from(note)]);
  return `data:video/mp4;base64,${film.toString('base64')}`;
}

/** What is on the canvas before the person begins: media of their own, a text and a character. */
export async function makeSources() {
  const sounds = new Map([
    ['rain', `data:audio/wav;base64,${btoa('RIFFrain')}`],
    ['voice', `data:audio/mp4;base64,${btoa('\0\0\0 ftypM4A voice')}`],
  ]);
  const place = (name: string, type: NodeType, column: number, row: number, fields: NodePatch) =>
    makeNode(name, type, {
      title: name,
      x: column * 240 - 1300,
      y: row * 300,
      customWidth: 200,
      ...fields,
    });
  const bring = (resultUrl: string, fields: NodePatch = {}): NodePatch => ({
    model: 'Upload',
    isUploadedAsset: true,
    status: 'success',
    resultUrl,
    choice: { unchosen: ['aspectRatio'] },
    ...fields,
  });
  const photos = Object.entries(SHAPES).map(async ([shape, [width, height]], row) =>
    place(
      `${shape} photo`,
      'Image',
      2,
      row,
      bring(await drawPicture(shape), { resultAspectRatio: `${width}/${height}` }),
    ),
  );
  // The counter moves before anything is awaited here, so notes and colours come in the same order
  // on each run. A last frame is drawn as it is shown: "long" has no picture shape of its own and
  // takes "wide", and "phone" takes "upright".
  const films = Object.entries(CLIPS).map(async ([shape, { width, height }], row) =>
    place(
      `${shape} film`,
      'Video',
      1,
      row,
      bring(filmClip(shape), {
        resultAspectRatio: `${width}/${height}`,
        lastFrame: await drawPicture(
          shape === 'long' ? 'wide' : shape === 'phone' ? 'upright' : shape,
        ),
      }),
    ),
  );
  // Sounds start one row higher, at -1 and 0, which leaves rows 1 and 2 of the same column to the
  // note and the character.
  const nodes = [
    ...(await Promise.all([...photos, ...films])),
    ...[...sounds].map(([name, sound], row) => place(name, 'Audio', 0, row - 1, bring(sound))),
    place('note', 'Text', 0, 1, { prompt: 'It snows.' }),
    place('hero', 'Character', 0, 2, {
      prompt: 'Anna, in a red coat',
      status: 'success',
      resultUrl: await drawPicture('upright'),
      resultAspectRatio: '9/16',
    }),
  ];
  return { nodes, sounds };
}
