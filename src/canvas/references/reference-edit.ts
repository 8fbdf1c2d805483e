import { create } from 'zustand';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { awaitPrompt } from '../controls/prompt-cursor.ts';

/** The one card whose words and picture are being changed for the library. */
interface ReferenceEdit {
  /** The card as it was when that began. */
  before?: WorkflowNode;
  isSaving?: boolean;
  trouble?: string;
}

export const useReferenceEdit = create<ReferenceEdit>(() => ({}));

export const useIsEdited = (id: string) => useReferenceEdit(({ before }) => before?.id === id);

let stopWatching = () => {};

/** It ends with the selection. What was changed by then stays on the card. */
export function beginReferenceEdit(id: string) {
  const before = canvas.getNode(id);
  if (!before) return;
  endReferenceEdit();
  awaitPrompt(id);
  useReferenceEdit.setState({ before });
  stopWatching = canvas.subscribe(({ selectedNodeIds }) => {
    if (!selectedNodeIds.includes(id)) endReferenceEdit();
  });
}

export function endReferenceEdit() {
  stopWatching();
  useReferenceEdit.setState({}, true);
}
