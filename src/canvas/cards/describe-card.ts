import { cutText } from '../../../shared/cut-text.ts';
import { ownTitleOf } from '../../../shared/node-title.ts';
import type { WorkflowGroup, WorkflowNode } from '../../../shared/workflow-node.ts';
import { trimKindOf } from '../../document/inputs/trim-source.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { getShownSlot } from '../../document/results/shown-picture.ts';
import { showsVideoFrame } from '../../document/results/video-moment.ts';
import { describeError } from '../controls/error-report.ts';

const STATES: Partial<Record<WorkflowNode['status'], string>> = {
  queued: 'Waiting in queue',
  loading: 'Generating',
  error: 'Failed',
};
const MOST_LETTERS = 60;
const MOST_NAMED_INPUTS = 3;

const described = new WeakMap<WorkflowNode, string>();

/**
 * What a screen reader says of a card after its name: its kind, unless that is its name, its state
 * with the reason of a failure, which of its results it shows, its first words and how to enter it.
 */
export function describeCard(node: WorkflowNode, isLost = false) {
  let text = isLost ? undefined : described.get(node);
  if (text === undefined) {
    const result = isLost ? 'Missing from the library, or damaged' : 'Finished';
    const state = STATES[node.status] ?? (node.resultUrl ? result : describeUncut(node));
    const { index = 0, count = 1 } = getShownSlot(node) ?? {};
    const place = count > 1 ? `Result ${index + 1} of ${count}` : '';
    const reason = node.status === 'error' ? asPart(describeError(node)) : '';
    const kind = ownTitleOf(node) ? node.type : '';
    const content = beginningOf(contentOf(node)) || (state ? '' : 'Empty');
    const words = content === node.title ? '' : content;
    text = [kind, state, reason, place, words, 'Enter to edit']
      .filter(Boolean)
      .join('. ')
      .replace('…. ', '… ');
    if (!isLost) described.set(node, text);
  }
  return text;
}

/** A card for a cut already plays its whole source, so it isn't empty. */
const describeUncut = (node: WorkflowNode) =>
  trimKindOf(node) && node.parentIds.length > 0 ? 'Not trimmed yet' : '';

/** Names what the card is made from, or counts it where the names would be many. */
export function describeInputs({ parentIds }: WorkflowNode, index: NodeIndex) {
  if (parentIds.length === 0) return '';
  if (parentIds.length > MOST_NAMED_INPUTS) return `. ${parentIds.length} inputs`;
  const names = parentIds.map((id) => index.get(id)?.title || index.get(id)?.type);
  return `. Input from ${names.join(' and ')}`;
}

export const describeGroup = ({ groupId }: WorkflowNode, groups: readonly WorkflowGroup[]) =>
  groupId ? `. In the group ${labelsOf(groups).get(groupId)}` : '';

const groupLabels = new WeakMap<readonly WorkflowGroup[], Map<string, string>>();

function labelsOf(groups: readonly WorkflowGroup[]) {
  let labels = groupLabels.get(groups);
  if (!labels) {
    labels = new Map(groups.map(({ id, label }) => [id, label]));
    groupLabels.set(groups, labels);
  }
  return labels;
}

/** Numbers the crops of a picture, since those that were saved together have the same name. */
export function describeCrop(node: WorkflowNode, index: NodeIndex) {
  if (!node.isEditedAsset) return '';
  const crops = cropsOf(index).get(sourceAndName(node)) ?? [];
  return crops.length > 1 ? `Edited picture ${crops.indexOf(node) + 1} of ${crops.length}. ` : '';
}

const sourceAndName = ({ parentIds, title }: WorkflowNode) => `${parentIds[0]} ${title}`;

const editedPictures = new WeakMap<NodeIndex, Map<string, WorkflowNode[]>>();

/** The edited pictures by their source and name. They are looked for once for each list of nodes. */
function cropsOf(index: NodeIndex) {
  const known = editedPictures.get(index);
  if (known) return known;
  const edited = [...index.values()].filter(({ isEditedAsset }) => isEditedAsset);
  const found = Map.groupBy(edited, sourceAndName);
  editedPictures.set(index, found);
  return found;
}

const contentOf = (node: WorkflowNode) =>
  node.prompt ||
  node.linkPreview?.title ||
  node.linkUrl ||
  (showsVideoFrame(node) ? 'Freeze frame' : '');

/** The sentences without the last full stop, which joining the parts adds. */
const asPart = (sentences: string) => sentences.replaceAll('\n', ' ').replace(/\.$/, '');

/** The first words of a text, cut between two of them. */
function beginningOf(text: string) {
  // A long text isn't read to its end for its first words.
  const line = text
    .slice(0, 4 * MOST_LETTERS)
    .replace(/\s+/g, ' ')
    .trim();
  if (line.length <= MOST_LETTERS) return line.replace(/[.,;:]$/, '');
  return `${cutText(line, MOST_LETTERS).replace(/[\s.,;:]+\S*$/, '')}…`;
}
