/*
 * Passes launch.ts to runWithNode24, which needs a plain JavaScript entry.
 */
import { runWithNode24 } from './prepare.js';

runWithNode24('scripts/launch.ts');
