import { readFile } from 'node:fs/promises';
import { openPicture } from './pictures.ts';

/** A drawing has no size in pixels: its longer side gets this many. */
const DRAWING_SIDE = 2048;
/** At this one a unit of the drawing is a pixel. */
const DRAWING_DENSITY = 72;

/** Also where nobody is left who would end it. */
const LONGEST_WORK_MS = 30_000;
setTimeout(() => process.kill(process.pid, 'SIGKILL'), LONGEST_WORK_MS).unref();

const [source = '', target = ''] = process.argv.slice(2);
// Opened by its path, a drawing could bring in the pictures beside it.
const drawing = await readFile(source);
const { width, height } = await (await openPicture(drawing)).metadata();
const density = (DRAWING_DENSITY * DRAWING_SIDE) / Math.max(width, height);
const picture = await openPicture(drawing, { density: Math.min(Math.max(density, 1), 100_000) });
await picture.png().toFile(target);
