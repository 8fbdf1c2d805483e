/*
 * Defines undo and redo as two actions over the history in the canvas store. Both are refused
 * while a node is at work, and both run through one function that takes the step, speaks the news
 * and then brings nodes with changed prompts into sight. A separate check compares a node with its
 * counterpart in the nearest step, without taking that step.
 */
import { pickModelSettings } from '../../../shared/generation-settings.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { asChosen } from '../../../shared/models/node-choice.ts';
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import type { Direction } from '../../ui/field-history.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { followUndoneNodes, revealNodes } from '../view/focus.ts';
import type { CanvasAction } from './action.ts';

const hasSteps = (direction: Direction) => canvas.getState().history[direction].length > 0;

/** Whether the next step changes the model or a setting that was chosen for this node. */
export function changesChoice(direction: Direction, id: string) {
  const { past, future } = canvas.getState().history;
  // The nearest step is the last one of the past but the first one of the future.
  const step = direction === 'past' ? past.at(-1) : future[0];
  const [node, other] = [canvas.getNode(id), step?.nodes.find((one) => one.id === id)];
  // A node that is missing on either side, such as one that the step adds or removes, doesn't
  // count as a changed choice.
  return node !== undefined && other !== undefined && choiceOf(node) !== choiceOf(other);
}

function choiceOf(node: WorkflowNode) {
  const chosen = asChosen(node);
  // As text, two choices are compared by their values; fresh arrays would never be equal.
  return JSON.stringify([getNodeModelId(chosen), pickModelSettings(chosen)]);
}

/**
 * Without steps there is no reason to give: the action is then unavailable without a refusal.
 */
const refusalOf = (direction: Direction) =>
  hasSteps(direction) && canvas.getState().nodes.some(isNodeAtWork)
    ? 'Undo and Redo wait while something is generating or queued. Let it finish, or cancel it.'
    : undefined;

function travel(step: 'undo' | 'redo', news: string) {
  // Must be read before the step, because the prompts are compared with it afterwards.
  const before = canvas.getNodeIndex();
  if (!canvas[step]()) return;
  speak(news);
  followUndoneNodes(step, before);
  // A node that wasn't there before is compared with its own prompt, so a node that the step
  // brings back isn't counted as rewritten.
  const rewritten = canvas
    .getState()
    .nodes.filter(({ id, prompt }) => (before.get(id)?.prompt ?? prompt) !== prompt);
  if (rewritten.length === 0) return;
  // Undone prompts may lie outside the view, so their nodes are selected.
  canvas.select(rewritten.map(({ id }) => id));
  revealNodes(rewritten);
}

export const undo: CanvasAction = {
  id: 'undo',
  label: 'Undo',
  shortcuts: ['Mod+Z'],
  repeats: true,
  isAvailable: () => hasSteps('past') && !refusalOf('past'),
  refusal: () => refusalOf('past'),
  run: () => travel('undo', 'Undone'),
};

export const redo: CanvasAction = {
  id: 'redo',
  label: 'Redo',
  shortcuts: ['Mod+Shift+Z', 'Ctrl+Y'],
  repeats: true,
  isAvailable: () => hasSteps('future') && !refusalOf('future'),
  refusal: () => refusalOf('future'),
  run: () => travel('redo', 'Redone'),
};
