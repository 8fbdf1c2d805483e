import { mendNode } from '../../document/mend-nodes.ts';
import { indexNodes } from '../../document/node-index.ts';
import { canvas, isOnlySelected } from '../../document/store.ts';
import { hasRequiredPrompt } from '../../generation/required-prompt.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { generateNode, queueNode } from '../../queue/index.ts';
import { focusPrompt, requestPromptFocus } from '../focus/prompt-cursor.ts';

/**
 * Generates the node as its panel shows it. If it has no prompt, the cursor goes into the prompt field.
 */
export function generateFrom(id: string, pressed: HTMLElement) {
  askForWords(id, pressed);
  mendNode(canvas, id, getActiveModelIds());
  generateNode(id);
}

/** Adds the node to the queue, in the same way. */
export function queueFrom(id: string, pressed: HTMLElement) {
  askForWords(id, pressed);
  queueNode(id);
}

function askForWords(id: string, pressed: HTMLElement) {
  const state = canvas.getState();
  const node = canvas.getNode(id);
  if (!node || hasRequiredPrompt(node, indexNodes(state.nodes))) return;
  if (isOnlySelected(state, id)) return focusPrompt(pressed);
  requestPromptFocus(id);
  canvas.select([id]);
}
