import { generateImage, getGenerationStatus } from '../backend/generation.ts';
import { canvas } from '../canvas/store.ts';
import { playSuccessCue } from '../ui/sounds/ui-cues.ts';
import { ensureWorkflowSaved } from '../workflow/index.ts';
import { keepLiveStatuses, setLiveStatus } from './live-status.ts';
import { createResultMeasurement } from './measure-results.ts';
import { createNodeChanges } from './node-changes.ts';
import { createGenerationRecovery } from './recovery.ts';
import { createGenerationRunner } from './runner.ts';

export { useLiveStatus } from './live-status.ts';

const changeNode = createNodeChanges(canvas);
const measureResults = createResultMeasurement(canvas);

function onResults(nodeId: string) {
  playSuccessCue();
  measureResults(nodeId);
}

const runner = createGenerationRunner({
  canvas,
  changeNode,
  onResults,
  ensureWorkflowSaved,
  generateImage,
});

const recovery = createGenerationRecovery({
  canvas,
  changeNode,
  onResults,
  isActive: runner.isActive,
  getStatus: getGenerationStatus,
  setLiveStatus,
  keepLiveStatuses,
});

/** What Generate does, wherever it is pressed. */
export function generateNode(nodeId: string) {
  recovery.watch();
  return runner.start(nodeId);
}

/** Stops one variation, or all that the node waits for. */
export const cancelGeneration = runner.cancel;

/** To be called when a project opens. */
export const resumeGenerations = recovery.resume;
