/*
 * Collects the API log entries, canvas state and queue jobs of the given nodes, adds the workflow
 * id, and hands everything to the export builder.
 */
import { getApiLogEntries } from '../backend/call-log/entries.ts';
import { canvas } from '../document/store.ts';
import { generationQueue } from './index.ts';
import { buildRunDataExport } from './run-data-export.ts';

/** The technical data of the nodes' latest generations, for a report. */
export function runDataOfNodes(nodeIds: readonly string[], longest?: number) {
  // The default lets one test serve both lists, since the node id is optional.
  const isMeant = ({ nodeId = '' }: { nodeId?: string }) => nodeIds.includes(nodeId);
  const data = {
    logs: getApiLogEntries().filter(isMeant),
    nodes: canvas.getNodes(nodeIds),
    queue: generationQueue.store.getState().jobs.filter(isMeant),
    workflowId: canvas.getState().workflowId,
  };
  return buildRunDataExport(data, longest);
}
