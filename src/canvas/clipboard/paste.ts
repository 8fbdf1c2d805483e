import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { type ClipboardContent, readClipboard } from '../../backend/clipboard.ts';
import { blobOf } from '../../backend/data-url.ts';
import { centreNodesOn, remapPastedNodes, stepAside } from '../../document/files/pasted-nodes.ts';
import { placeInRows } from '../../document/places/place-in-rows.ts';
import { canvas } from '../../document/store.ts';
import { createNodeForText } from '../../links/index.ts';
import { showNote } from '../../ui/alerts.tsx';
import { visibleBox } from '../surface/surface-element.ts';
import { type Arrangement, bringFiles } from '../uploads/bring-media.ts';
import { pendingCopy } from './copy.ts';
import { pastePoint } from './paste-target.ts';
import { parseCanvasClipboardHtml } from './read-html.ts';
import { COMMENT_START } from './write-html.ts';

/** What the browser's own event brings; it is gone once the event is over. */
interface Brought {
  html: string;
  text: string;
  files: readonly File[];
}

const NOTHING: Brought = { html: '', text: '', files: [] };
const EMPTY: ClipboardContent = { text: '', html: '', imageDataUrl: '' };

const broughtBy = (data: DataTransfer): Brought => ({
  html: data.getData('text/html'),
  text: data.getData('text/plain'),
  files: [...data.files],
});

/**
 * Turns the clipboard into nodes: copied nodes, else pictures, else a link or a text. Answers whether
 * it held anything of the kind.
 */
export async function handleCanvasPaste(event?: ClipboardEvent): Promise<boolean> {
  const { openings } = canvas.getState();
  const point = pastePoint();
  const visible = visibleBox();
  const copy = pendingCopy();
  // What an event brought from before the copy is not what the person means.
  const brought = event?.clipboardData && !copy ? broughtBy(event.clipboardData) : NOTHING;
  await copy;

  // A browser would ask the person for leave, and tell no more than the event does.
  const isAllBrought = brought !== NOTHING && !window.morlavex;
  let reading: Promise<ClipboardContent> | undefined = isAllBrought
    ? Promise.resolve(EMPTY)
    : undefined;
  let isRefused = false;
  const read = () => {
    reading ??= readClipboard().catch((error) => {
      console.debug('Clipboard IPC fallback failed:', error);
      isRefused = error.name === 'NotAllowedError';
      return EMPTY;
    });
    return reading;
  };

  // Copied files come without words, and may be large: nobody reads them twice.
  const isWhole = brought.html.includes(COMMENT_START) || (!brought.html && hasFiles(brought));
  const html = isWhole ? brought.html : (await read()).html;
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

  const picture = hasFiles(brought) ? '' : (await read()).imageDataUrl;
  const files = picture ? [await fileOf(picture)] : brought.files;
  const text = files.length > 0 || brought.text.trim() ? brought.text : (await read()).text;
  if (files.length === 0 && !text.trim()) {
    showNote(
      isRefused
        ? 'Your browser keeps the clipboard from this page. Press Ctrl+V instead.'
        : 'There is nothing to paste. Copy nodes, a picture or a text first.',
    );
    return false;
  }
  if (canvas.getState().openings !== openings) return true;
  const arrange: Arrangement = (nodes) => {
    const own = new Set(nodes.map(({ id }) => id));
    const others = canvas.getState().nodes.filter(({ id }) => !own.has(id));
    return [...stepAside(placeInRows(nodes, point, visible), others)];
  };
  if (files.length === 0) place(arrange([createNodeForText(text)]));
  else await bringFiles(files.map(named), { arrange, isSelected: true });
  return true;
}

const hasFiles = ({ files }: Brought) => files.length > 0;

const PICTURE = 'Pasted Image';

const fileOf = async (dataUrl: string) => {
  const picture = await blobOf(dataUrl);
  return new File([picture], PICTURE, { type: picture.type });
};

/** A picture has no name, or one that the browser made up. */
const named = (file: File) =>
  file.type.startsWith('image/') ? new File([file], PICTURE, { type: file.type }) : file;
