import { indexNodes } from '../../document/node-index.ts';
import { canvas, isOnlySelected } from '../../document/store.ts';
import { saysEnough } from '../../generation/enough-words.ts';
import { generateNode, queueNode } from '../../queue/index.ts';
import { awaitPrompt, focusPrompt } from './prompt-cursor.ts';

/** Generates the node. Where words are missing, its card says so, and they can be written at once. */
export function generateFrom(id: string, pressed: HTMLElement) {
  askForWords(id, pressed);
  generateNode(id);
}

/** The same for the queue. */
export function queueFrom(id: string, pressed: HTMLElement) {
  askForWords(id, pressed);
  queueNode(id);
}

function askForWords(id: string, pressed: HTMLElement) {
  const state = canvas.getState();
  const node = canvas.getNode(id);
  if (!node || saysEnough(node, indexNodes(state.nodes))) return;
  if (isOnlySelected(state, id)) return focusPrompt(pressed);
  awaitPrompt(id);
  canvas.select([id]);
}
