import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getShownSlot } from '../../document/results/shown-picture.ts';
import { showsVideoFrame } from '../../document/results/video-moment.ts';

const STATES: Partial<Record<WorkflowNode['status'], string>> = {
  queued: 'Waiting in queue',
  loading: 'Generating',
  error: 'Failed',
};
const MOST_LETTERS = 60;

const described = new WeakMap<WorkflowNode, string>();

/**
 * What a screen reader says of a card after its name: its kind, unless that is its name, its state, which
 * of its results it shows, its first words and how to enter it.
 */
export function describeCard(node: WorkflowNode) {
  let text = described.get(node);
  if (text === undefined) {
    const state = STATES[node.status] ?? (node.resultUrl ? 'Finished' : '');
    const { index = 0, count = 1 } = getShownSlot(node) ?? {};
    const place = count > 1 ? `Result ${index + 1} of ${count}` : '';
    const kind = node.title && node.title !== node.type ? node.type : '';
    const content = beginningOf(contentOf(node)) || (state ? '' : 'Empty');
    const words = content === node.title ? '' : content;
    text = [kind, state, place, words, 'Enter to edit']
      .filter(Boolean)
      .join('. ')
      .replace('…. ', '… ');
    described.set(node, text);
  }
  return text;
}

const contentOf = (node: WorkflowNode) =>
  node.prompt ||
  node.linkPreview?.title ||
  node.linkUrl ||
  (showsVideoFrame(node) ? 'Freeze frame' : '');

/** The first words of a text, cut between two of them. */
function beginningOf(text: string) {
  // A long text isn't read to its end for its first words.
  const line = text
    .slice(0, 4 * MOST_LETTERS)
    .replace(/\s+/g, ' ')
    .trim();
  if (line.length <= MOST_LETTERS) return line.replace(/[.,;:]$/, '');
  return `${line.slice(0, MOST_LETTERS).replace(/[\s.,;:]+\S*$/, '')}…`;
}
