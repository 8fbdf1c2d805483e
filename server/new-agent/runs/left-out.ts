/*
 * Compares what was given with what the assistant takes in and returns a sentence for each kind
 * that was cut, or an empty list. The counts are taken from the input before anything is removed.
 */
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import { MOST_SHOWN_NODES } from '../../../shared/agent/shown-prompts.ts';
import { countWithNoun } from '../../../shared/count.ts';
import { listOf } from '../../../shared/fields.ts';
import type { ProjectDocument } from '../../services/library/workflow-docs.ts';
import { MOST_ATTACHMENTS } from './run-attachments.ts';

/** Sentences for the person about attachments, nodes and documents that the assistant doesn't get. */
export function describeOmissions({
  attachments,
  canvasContext,
  documents,
}: {
  attachments: unknown;
  canvasContext: Partial<AgentCanvasContext>;
  documents: readonly ProjectDocument[];
}) {
  const attached = listOf(attachments).length;
  const nodes = listOf(canvasContext.nodes).length;
  const cut = documents.filter(({ truncated }) => truncated).map(({ name }) => name);
  // A sentence appears above a limit, not at it. One or two shortened documents are named, as in
  // 'a and b'; from three on their number is given. Conditions that don't hold leave false, which
  // the filter drops.
  return [
    attached > MOST_ATTACHMENTS &&
      `Morly got the first ${MOST_ATTACHMENTS} of ${attached} attachments. Send the others in another message.`,
    nodes > MOST_SHOWN_NODES &&
      `Morly sees ${MOST_SHOWN_NODES} of ${nodes} nodes, the selected ones first. Select those that matter.`,
    cut.length > 0 &&
      `Morly reads only a part of ${cut.length > 2 ? countWithNoun(cut.length, 'document') : cut.join(' and ')}.`,
  ].filter((sentence) => sentence !== false);
}
