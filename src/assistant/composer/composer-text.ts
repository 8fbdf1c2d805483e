import { splitModelTagSegments } from '../../../shared/model-tags.ts';

/**
 * The attribute with the whole tag of a model. The field shows the tag as a short chip, but positions in
 * the text count all its letters.
 */

const RAW_TAG = 'data-agent-model-raw';

export interface Selection {
  start: number;
  end: number;
}

const isChip = (node: Node): node is HTMLElement =>
  node instanceof HTMLElement && node.hasAttribute(RAW_TAG);

/** The pieces of the field's content in order: text, chips and line breaks. */
function* leavesOf(parent: Node): Generator<{ node: Node; text: string }> {
  for (const node of parent.childNodes) {
    if (node instanceof Text) yield { node, text: node.data };
    else if (isChip(node)) yield { node, text: node.getAttribute(RAW_TAG) ?? '' };
    else if (node instanceof HTMLBRElement) yield { node, text: '\n' };
    else yield* leavesOf(node);
  }
}

const join = (leaves: readonly { text: string }[]) =>
  leaves
    .map(({ text }) => text)
    .join('')
    .replaceAll('\u00a0', ' ');

export function readComposerText(editor: HTMLElement) {
  const leaves = [...leavesOf(editor)].filter(({ text }) => text);
  // Browsers add a line break at the end to keep an empty last line visible.
  if (leaves.at(-1)?.node instanceof HTMLBRElement) leaves.pop();
  return join(leaves);
}

export function readComposerSelection(editor: HTMLElement): Selection {
  const selection = document.getSelection();
  if (!selection?.rangeCount || !editor.contains(selection.anchorNode)) {
    const { length } = readComposerText(editor);
    return { start: length, end: length };
  }
  const range = selection.getRangeAt(0);
  const lengthUpTo = (container: Node, offset: number) => {
    let length = 0;
    for (const { node, text } of leavesOf(editor)) {
      if (node === container) return length + offset;
      length += text.length;
    }
    // The cursor is between two pieces, so the length of everything before it is counted.
    const before = document.createRange();
    before.setStart(editor, 0);
    before.setEnd(container, offset);
    return join([...leavesOf(before.cloneContents())]).length;
  };
  return {
    start: lengthUpTo(range.startContainer, range.startOffset),
    end: lengthUpTo(range.endContainer, range.endOffset),
  };
}

export function setComposerCaret(editor: HTMLElement, offset: number) {
  const range = document.createRange();
  range.selectNodeContents(editor);
  range.collapse(false);
  let rest = Math.max(0, offset);
  for (const { node, text } of leavesOf(editor)) {
    if (rest <= text.length) {
      if (node instanceof Text) range.setStart(node, rest);
      else if (rest === 0 && !isChip(node)) range.setStartBefore(node);
      else range.setStartAfter(node);
      range.collapse(true);
      break;
    }
    rest -= text.length;
  }
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** The place of a letter on the screen. */
export function getComposerCharRect(editor: HTMLElement, offset: number) {
  let rest = Math.max(0, offset);
  for (const { node, text } of leavesOf(editor)) {
    if (rest < text.length) {
      const range = document.createRange();
      if (node instanceof Text) {
        range.setStart(node, rest);
        range.setEnd(node, rest + 1);
      } else {
        range.selectNode(node);
      }
      const rect = range.getBoundingClientRect();
      return rect.width || rect.height ? rect : undefined;
    }
    rest -= text.length;
  }
  return undefined;
}

export function renderComposerContent(editor: HTMLElement, value: string, chipClass = '') {
  editor.replaceChildren(
    ...splitModelTagSegments(value).map((segment) => {
      if (segment.type === 'text') return document.createTextNode(segment.text);
      const chip = document.createElement('span');
      chip.contentEditable = 'false';
      chip.className = chipClass;
      chip.setAttribute(RAW_TAG, segment.raw);
      chip.dataset.agentModelChip = 'true';
      chip.textContent = segment.label;
      return chip;
    }),
  );
  if (value.endsWith('\n')) editor.append(document.createElement('br'));
}
