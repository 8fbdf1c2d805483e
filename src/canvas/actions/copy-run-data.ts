/*
 * Puts the run data of the context's nodes on the clipboard and passes the outcome to the alerts.
 * Developer mode is asked each time availability is checked.
 */
import { runDataOfNodes } from '../../queue/node-run-data.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { copyTextToClipboard } from '../../ui/copy-text-to-clipboard.ts';
import { isDeveloperModeEnabled } from '../../ui/developer-mode.ts';
import type { CanvasAction } from './action.ts';

export const copyRunData: CanvasAction = {
  id: 'copy-run-data',
  label: 'Copy Run Data',
  isAvailable: isDeveloperModeEnabled,
  run({ nodeIds }) {
    showOutcome(copyTextToClipboard(runDataOfNodes(nodeIds)));
  },
};
