import { messageOf } from '../../../shared/failure.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { type ClipboardContent, readClipboard } from '../../backend/clipboard.ts';
import { dataUrlOf } from '../../backend/data-url.ts';
import { createTextNode } from '../../document/node-factory.ts';
import { centreNodesOn, remapPastedNodes, stepAside } from '../../document/pasted-nodes.ts';
import { placeInRows } from '../../document/place-in-rows.ts';
import { canvas } from '../../document/store.ts';
import { showAlert, showNote } from '../../ui/alerts.tsx';
import { visibleBox } from '../surface/surface-element.ts';
import { saveImageDataUrlAsNode } from '../uploads/uploaded-nodes.ts';
import { pendingCopy } from './copy.ts';
import { pastePoint } from './paste-target.ts';
import { parseCanvasClipboardHtml } from './read-html.ts';
import { COMMENT_START } from './write-html.ts';

/** What the browser's own event brings; it is gone once the event is over. */
interface Brought {
  html: string;
  text: string;
  images: readonly File[];
}

const NOTHING: Brought = { html: '', text: '', images: [] };

const broughtBy = (data: DataTransfer): Brought => ({
  html: data.getData('text/html'),
  text: data.getData('text/plain'),
  images: [...data.items].flatMap((item) =>
    item.kind === 'file' && item.type.startsWith('image/') ? (item.getAsFile() ?? []) : [],
  ),
});

/**
 * Turns the clipboard into nodes: copied nodes, else pictures, else a text. Answers whether it held
 * anything of the kind.
 */
export async function handleCanvasPaste(event?: ClipboardEvent): Promise<boolean> {
  const { openings } = canvas.getState();
  const point = pastePoint();
  const copy = pendingCopy();
  // What an event brought from before the copy is not what the person means.
  const brought = event?.clipboardData && !copy ? broughtBy(event.clipboardData) : NOTHING;
  await copy;

  let reading: Promise<ClipboardContent> | undefined;
  const read = () => {
    reading ??= readClipboard().catch((error) => {
      console.debug('Clipboard IPC fallback failed:', error);
      return { text: '', html: '', imageDataUrl: '' };
    });
    return reading;
  };

  const html = brought.html.includes(COMMENT_START) ? brought.html : (await read()).html;
  const copied = parseCanvasClipboardHtml(html || brought.html)?.nodes ?? [];
  const place = (nodes: readonly WorkflowNode[]) => {
    const current = canvas.getState();
    // Another project may have been opened meanwhile.
    if (current.openings !== openings) return;
    canvas.edit({ kind: 'add', nodes: stepAside(nodes, current.nodes) });
    canvas.select(nodes.map(({ id }) => id));
  };
  if (copied.length > 0) {
    place(centreNodesOn(remapPastedNodes(copied), point));
    return true;
  }

  const pictures =
    brought.images.length > 0
      ? await Promise.all(brought.images.map(dataUrlOf))
      : [(await read()).imageDataUrl].filter(Boolean);
  const text = brought.text.trim() ? brought.text : (await read()).text;
  if (pictures.length === 0 && !text.trim()) {
    showNote('There is nothing to paste. Copy nodes, a picture or a text first.');
    return false;
  }

  const { nodes, trouble } = await savePictures(pictures);
  if (pictures.length === 0) nodes.push(createTextNode(text));
  if (nodes.length > 0) place(placeInRows(nodes, point, visibleBox()));
  else showAlert(trouble || 'The clipboard image could not be imported.');
  return true;
}

async function savePictures(pictures: readonly string[]) {
  const nodes: WorkflowNode[] = [];
  let trouble = '';
  for (const dataUrl of pictures) {
    try {
      nodes.push(await saveImageDataUrlAsNode({ dataUrl, prompt: 'Pasted Image', x: 0, y: 0 }));
    } catch (error) {
      console.error('Failed to persist pasted image:', error);
      trouble ||= messageOf(error);
    }
  }
  return { nodes, trouble };
}
