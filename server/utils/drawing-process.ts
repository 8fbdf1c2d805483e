import { readFile } from 'node:fs/promises';
import { openPicture } from './pictures.ts';

/** The longer side of the picture in pixels. An SVG drawing has no pixel size of its own. */
const DRAWING_SIDE = 2048;
/** The density at which one unit of the drawing is one pixel. */
const DRAWING_DENSITY = 72;

/** This process ends itself after this time, even if the process that started it is gone. */
const LONGEST_WORK_MS = 30_000;
setTimeout(() => process.kill(process.pid, 'SIGKILL'), LONGEST_WORK_MS).unref();

const [source = '', target = ''] = process.argv.slice(2);
// The file is read first: opened by its path, a drawing could include other files of its folder.
const drawing = await readFile(source);
const { width, height } = await (await openPicture(drawing)).metadata();
const density = (DRAWING_DENSITY * DRAWING_SIDE) / Math.max(width, height);
const picture = await openPicture(drawing, { density: Math.min(Math.max(density, 1), 100_000) });
await picture.png().toFile(target);
