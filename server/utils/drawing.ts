import { fileURLToPath } from 'node:url';
import { runProgram } from './run-program.ts';

const LONGEST_WORK_MS = 20_000;
const SCRIPT = fileURLToPath(new URL('./drawing-process.ts', import.meta.url));

/**
 * Converts an SVG file to PNG in a process of its own, since a few lines of SVG can cause hours of
 * work that can't be stopped within the same process.
 */
export const drawSvg = (source: string, target: string, timeoutMs = LONGEST_WORK_MS) =>
  runProgram(process.execPath, [SCRIPT, source, target], { label: 'Drawing', timeoutMs });
