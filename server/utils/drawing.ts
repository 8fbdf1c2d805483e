import { fileURLToPath } from 'node:url';
import { runProgram } from './run-program.ts';

const LONGEST_WORK_MS = 20_000;
const SCRIPT = fileURLToPath(new URL('./drawing-process.ts', import.meta.url));

/**
 * Makes a PNG of an SVG file. A few lines can ask for hours of work that nothing in the same process
 * could stop.
 */
export const drawSvg = (source: string, target: string, timeoutMs = LONGEST_WORK_MS) =>
  runProgram(process.execPath, [SCRIPT, source, target], { label: 'Drawing', timeoutMs });
