import { messageOf } from '../../../shared/failure.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { type ClipboardContent, readClipboard } from '../../backend/clipboard.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { createBlankNode } from '../model/node-factory.ts';
import { centreNodesOn, remapPastedNodes } from '../model/pasted-nodes.ts';
import { placeInRow } from '../model/place-in-row.ts';
import { toCanvas } from '../model/points.ts';
import { canvas } from '../store.ts';
import { surfaceSize } from '../surface/surface-element.ts';
import { saveImageDataUrlAsNode } from '../uploads/uploaded-image.ts';
import { pendingCopy } from './copy.ts';
import { pastePoint } from './paste-target.ts';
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
  const { generation } = canvas.getState();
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
  const copied = await readNodes(html || brought.html);
  const place = (nodes: readonly WorkflowNode[]) => {
    // Another project may have been opened meanwhile.
    if (canvas.getState().generation !== generation) return;
    canvas.edit({ kind: 'add', nodes });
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
  if (pictures.length === 0 && !text.trim()) return false;

  const { nodes, trouble } = await savePictures(pictures);
  if (pictures.length === 0) nodes.push(textNode(text));
  if (nodes.length > 0) place(placeInRow(nodes, point, visibleBox()));
  else showAlert(trouble || 'The clipboard image could not be imported.');
  return true;
}

async function readNodes(html: string) {
  if (!html.includes(COMMENT_START)) return [];
  // Checking what comes from outside takes a library that nothing else of the page needs.
  const { parseCanvasClipboardHtml } = await import('./read-html.ts');
  return parseCanvasClipboardHtml(html)?.nodes ?? [];
}

const dataUrlOf = (file: Blob) =>
  new Promise<string>((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => resolve('');
    reader.readAsDataURL(file);
  });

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

const textNode = (text: string): WorkflowNode => ({
  ...createBlankNode('Text', 0, 0),
  prompt: text.replaceAll('\r\n', '\n'),
  model: 'Text',
  textMode: 'editing',
});

function visibleBox() {
  const { viewport } = canvas.getState();
  const { width, height } = surfaceSize();
  const start = toCanvas({ x: 0, y: 0 }, viewport);
  const end = toCanvas({ x: width, y: height }, viewport);
  return { left: start.x, top: start.y, right: end.x, bottom: end.y };
}
