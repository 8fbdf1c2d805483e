/*
 * Runs the benchmarks' TypeScript program through the launcher that provides Node 24.
 */
import { runWithNode24 } from './prepare.js';

runWithNode24('tests/bench/run.ts');
