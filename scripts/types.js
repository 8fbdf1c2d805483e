/*
 * Passes types.ts to runWithNode24, from a plain JavaScript entry.
 */
import { runWithNode24 } from './prepare.js';

runWithNode24('scripts/types.ts');
