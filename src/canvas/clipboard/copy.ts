/*
 * Copies nodes of the canvas to the system clipboard, in one form for other programs and one for a
 * canvas. The content is built at once, but writing it takes time, so it is kept in a module
 * variable meanwhile. A paste that comes in between takes its nodes from there instead of from the
 * old clipboard.
 */
import { messageOf } from '../../../shared/failure.ts';
import { isImageLikeNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { writeClipboard } from '../../backend/clipboard.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { buildCanvasClipboardHtml } from './write-html.ts';

/** What other programs get from a copy: the texts or the picture. A canvas gets the nodes themselves. */
export function clipboardContentOf(nodes: readonly WorkflowNode[]) {
  const [node] = nodes;
  // Only a single node is copied as a picture; two image nodes are copied as texts.
  const picture =
    nodes.length === 1 && node && isImageLikeNode(node) ? shownPicture(node)?.url : undefined;
  if (picture) {
    return {
      html: buildCanvasClipboardHtml(nodes, ''),
      imageSourceUrl: resolveMediaUrl(picture),
    };
  }
  // A blank prompt gives way to the title, then to the type: the prompts "a fox " and "" with the
  // title "Sky" become "a fox", an empty line and "Sky".
  const text = nodes
    .map(({ prompt, title, type }) => prompt.trim() || title?.trim() || type)
    .join('\n\n');
  return { text, html: buildCanvasClipboardHtml(nodes, text) };
}

type Content = ReturnType<typeof clipboardContentOf>;

let pending: Content | undefined;

export function copyNodes(nodeIds: readonly string[]) {
  const wanted = new Set(nodeIds);
  // The nodes keep the order of the canvas, not that of the ids, and unknown ids are passed over.
  const nodes = canvas.getState().nodes.filter(({ id }) => wanted.has(id));
  if (nodes.length === 0) return;
  const content = clipboardContentOf(nodes);
  pending = content;
  showOutcome(write(content, nodes.length)).finally(() => {
    // A second copy may have begun before the first was written; its content must stay pending.
    if (pending === content) pending = undefined;
  });
}

/** The copy that is still being written to the clipboard. */
export const pendingCopy = () => pending;

async function write(content: Content, count: number) {
  try {
    await writeClipboard(content);
    speak('Copied');
    console.log(`Copied ${count} node(s)`);
  } catch (error) {
    console.error('Failed to copy canvas selection:', error);
    // Thrown again so that showOutcome learns of the failure; the fixed sentence stands in when
    // the error has no message.
    throw new Error(messageOf(error) || 'The canvas selection could not be copied.');
  }
}
