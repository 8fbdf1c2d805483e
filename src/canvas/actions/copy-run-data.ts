import { messageOf } from '../../../shared/failure.ts';
import { getApiLogEntries } from '../../backend/call-log/entries.ts';
import { canvas } from '../../document/store.ts';
import { generationQueue } from '../../queue/index.ts';
import { buildRunDataExport } from '../../queue/run-data-export.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { copyText } from '../../ui/copy-text.ts';
import { isDeveloperModeEnabled } from '../../ui/developer-mode.ts';
import type { CanvasAction } from './action.ts';

/** How the last generations of these nodes went, for a report. */
export const copyRunData: CanvasAction = {
  id: 'copy-run-data',
  label: 'Copy Run Data',
  isAvailable: isDeveloperModeEnabled,
  run({ nodeIds }) {
    const isMeant = ({ nodeId = '' }: { nodeId?: string }) => nodeIds.includes(nodeId);
    const text = buildRunDataExport({
      logs: getApiLogEntries().filter(isMeant),
      nodes: nodeIds.flatMap((id) => canvas.getNode(id) ?? []),
      queue: generationQueue.store.getState().jobs.filter(isMeant),
      workflowId: canvas.getState().workflowId,
    });
    copyText(text).catch((error) => showAlert(messageOf(error)));
  },
};
