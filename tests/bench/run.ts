/*
 * Runs the benchmarks one after another in the order of the table, once tools, build and display
 * are ready. Names on the command line choose among them: "queue library" runs just these two, and
 * library still comes first. Without names, the whole table runs.
 */
import { buildWhenChanged } from '../../scripts/build.ts';
import { installMissingTools } from '../../scripts/machine.ts';
import { setup as provideDisplay } from '../kit/display.ts';
import { benchAssistant } from './assistant.ts';
import { benchCanvas } from './canvas.ts';
import { benchEditor } from './editor.ts';
import { benchHistory } from './history.ts';
import { benchLibrary } from './library.ts';
import { benchQueue } from './queue.ts';
import { benchStart } from './start.ts';

const benchmarks = {
  start: benchStart,
  library: benchLibrary,
  canvas: benchCanvas,
  editor: benchEditor,
  queue: benchQueue,
  history: benchHistory,
  assistant: benchAssistant,
};

if (installMissingTools('browser', 'ffmpeg', 'display').length > 0) process.exit(1);
await buildWhenChanged();
const endDisplay = await provideDisplay();
const wanted = process.argv.slice(2);
for (const [name, run] of Object.entries(benchmarks)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue;
  console.log(`\n${name}`);
  await run();
}
endDisplay?.();
