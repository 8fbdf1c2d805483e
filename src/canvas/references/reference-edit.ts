import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { createAccountStore } from '../../backend/kept-for-account.ts';
import { canvas } from '../../document/store.ts';
import { requestPromptFocus } from '../focus/prompt-cursor.ts';

/** The reference card that is being edited: one at a time. */
interface ReferenceEdit {
  /** The card as it was before the edit. */
  before?: WorkflowNode;
  isSaving?: boolean;
  trouble?: string;
}

export const useReferenceEdit = createAccountStore<ReferenceEdit>(() => ({}));

export const useIsEdited = (id: string) => useReferenceEdit(({ before }) => before?.id === id);

let stopWatching = () => {};

/**
 * Opens the editor of a reference card. Selecting something else closes it; the changes stay on the
 * card.
 */
export function beginReferenceEdit(id: string) {
  const before = canvas.getNode(id);
  if (!before) return;
  endReferenceEdit();
  requestPromptFocus(id);
  useReferenceEdit.setState({ before });
  stopWatching = canvas.subscribe(({ selectedNodeIds }) => {
    if (!selectedNodeIds.includes(id)) endReferenceEdit();
  });
}

export function endReferenceEdit() {
  stopWatching();
  useReferenceEdit.setState({}, true);
}
