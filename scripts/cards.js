/*
 * Starts the canvas page's TypeScript program through the launcher providing Node 24.
 */
import { runWithNode24 } from './prepare.js';

runWithNode24('scripts/cards.ts');
