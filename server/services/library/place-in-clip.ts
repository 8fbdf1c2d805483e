import { constants } from 'node:fs';
import { copyFile, type FileHandle, open } from 'node:fs/promises';

/** MP4 and MOV files consist of boxes, which may contain others. Players skip those of the type "free". */
interface Box {
  type: string;
  start: number;
  /** Where the header ends. */
  content: number;
  end: number;
}

/** A part of the file to overwrite with zeros. With a header, the box there becomes free space. */
interface Blank {
  start: number;
  end: number;
  header?: number;
}

const LONG_HEADER = 16;
/** The largest box that is read into the memory. Only the box with the pictures themselves is larger. */
const LARGEST_READ = 64 * 1024 ** 2;

const NOTES = ['udta', 'meta', 'uuid'];
const TELLS_PLACE = /\xa9xyz|loci|location|gps/i;
/** Tracks with pictures, sound or time codes. Others hold notes, such as the flight data of a drone. */
const KEPT_TRACKS = ['vide', 'soun', 'tmcd'];

/**
 * Copies an MP4 or MOV without the place where it was recorded. Nothing is moved within the file, so this
 * works without FFmpeg. Returns false if the file tells no place.
 */
export async function copyWithoutPlace(source: string, target: string) {
  const original = await open(source);
  const blanks = await findPlaces(original).finally(() => original.close());
  if (blanks.length === 0) return false;
  await copyFile(source, target, constants.COPYFILE_FICLONE);
  const copy = await open(target, 'r+');
  try {
    for (const { start, end, header } of blanks) {
      await copy.write(Buffer.alloc(end - start), 0, end - start, start);
      if (header !== undefined) await copy.write('free', header + 4);
    }
  } finally {
    await copy.close();
  }
  return true;
}

async function findPlaces(file: FileHandle) {
  const { size } = await file.stat();
  const read = async (position: number, length: number) =>
    (await file.read({ buffer: Buffer.alloc(length), position })).buffer;
  const blanks: Blank[] = [];
  for (let position = 0; position < size; ) {
    const outer = readBox(await read(position, LONG_HEADER), 0, size - position);
    if (!outer) break;
    if (['moov', ...NOTES].includes(outer.type) && outer.end <= LARGEST_READ) {
      const bytes = await read(position, outer.end);
      for (const { type, start, content, end } of placesIn(bytes, outer)) {
        const header = position + start;
        blanks.push({ header, start: position + content, end: position + end });
        if (type === 'trak') blanks.push(...samplesOf(bytes, { type, start, content, end }));
      }
    }
    position += outer.end;
  }
  return blanks.filter(({ start, end }) => start < end && end <= size);
}

function readBox(bytes: Buffer, start: number, limit: number): Box | undefined {
  if (start + 8 > limit) return undefined;
  const size = bytes.readUInt32BE(start);
  const isLong = size === 1;
  const content = start + (isLong ? LONG_HEADER : 8);
  // A box without a size reaches to the end.
  const end =
    size === 0 ? limit : start + (isLong ? Number(bytes.readBigUInt64BE(start + 8)) : size);
  const type = bytes.toString('latin1', start + 4, start + 8);
  return end >= content && end <= limit ? { type, start, content, end } : undefined;
}

function* boxesIn(bytes: Buffer, { content, end }: Box) {
  for (let box = readBox(bytes, content, end); box; box = readBox(bytes, box.end, end)) yield box;
}

const findBox = (bytes: Buffer, outer: Box | undefined, ...path: string[]) =>
  path.reduce<Box | undefined>(
    (box, type) => box && [...boxesIn(bytes, box)].find((inner) => inner.type === type),
    outer,
  );

/** The boxes that tell a place, and the tracks that consist of notes. */
function* placesIn(bytes: Buffer, box: Box): Generator<Box> {
  if (NOTES.includes(box.type)) {
    if (TELLS_PLACE.test(bytes.toString('latin1', box.content, box.end))) yield box;
    return;
  }
  const handler = box.type === 'trak' && findBox(bytes, box, 'mdia', 'hdlr');
  const kind = handler && bytes.toString('latin1', handler.content + 8, handler.content + 12);
  if (kind && !KEPT_TRACKS.includes(kind)) yield box;
  else if (['moov', 'trak'].includes(box.type)) {
    for (const inner of boxesIn(bytes, box)) yield* placesIn(bytes, inner);
  }
}

/** Where the file holds the data of a track. They lie in chunks, whose sizes follow from three tables. */
function samplesOf(bytes: Buffer, track: Box): Blank[] {
  const table = findBox(bytes, track, 'mdia', 'minf', 'stbl');
  const [sizes, runs, offsets, longOffsets] = ['stsz', 'stsc', 'stco', 'co64'].map((type) =>
    findBox(bytes, table, type),
  );
  const places = offsets ?? longOffsets;
  if (!sizes || !runs || !places) return [];
  const numberIn = (box: Box, index: number) => bytes.readUInt32BE(box.content + 4 * index);
  const sameSize = numberIn(sizes, 1);
  let sample = 0;
  let run = 0;
  return Array.from({ length: numberIn(places, 1) }, (_, chunk) => {
    // Each run tells its first chunk, counted from 1, and the number of samples in each of its chunks.
    if (run + 1 < numberIn(runs, 1) && numberIn(runs, 2 + 3 * (run + 1)) === chunk + 1) run += 1;
    const count = numberIn(runs, 3 + 3 * run);
    let length = sameSize * count;
    if (!sameSize) for (let i = 0; i < count; i += 1) length += numberIn(sizes, 3 + sample++);
    const start = offsets
      ? numberIn(offsets, 2 + chunk)
      : Number(bytes.readBigUInt64BE(places.content + 8 + 8 * chunk));
    return { start, end: start + length };
  });
}
