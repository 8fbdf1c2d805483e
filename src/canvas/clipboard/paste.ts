import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { type ClipboardContent, readClipboard } from '../../backend/clipboard.ts';
import { dataUrlToBlob } from '../../backend/data-url.ts';
import {
  centreNodesOn,
  offsetFromOthers,
  remapPastedNodes,
} from '../../document/files/pasted-nodes.ts';
import { placeInRows } from '../../document/places/place-in-rows.ts';
import { canvas } from '../../document/store.ts';
import { createNodeForText } from '../../links/index.ts';
import { showNote, showOutcome } from '../../ui/alerts.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { visibleBox } from '../surface/surface-element.ts';
import { type Arrangement, addFiles } from '../uploads/add-media.ts';
import { pendingCopy } from './copy.ts';
import { pastePoint } from './paste-target.ts';
import { parseCanvasClipboardHtml } from './read-html.ts';
import { COMMENT_START } from './write-html.ts';

/** The data of the browser's paste event, read at once: it is gone after the event. */
interface PasteEventContent {
  html: string;
  text: string;
  files: readonly File[];
}

/** Up to so many nodes are pasted before the next key press. */
const AT_ONCE = 100;

const NO_EVENT_CONTENT: PasteEventContent = { html: '', text: '', files: [] };
const EMPTY_CLIPBOARD: ClipboardContent = { text: '', html: '', imageDataUrl: '' };

const readPasteEvent = (data: DataTransfer): PasteEventContent => ({
  html: data.getData('text/html'),
  text: data.getData('text/plain'),
  files: [...data.files],
});

/**
 * Turns the clipboard's content into nodes: copied nodes, else pictures, else a link or a text. Answers
 * whether there was any such content.
 */
export async function handleCanvasPaste(event?: ClipboardEvent): Promise<boolean> {
  const { openings } = canvas.getState();
  const point = pastePoint();
  const visible = visibleBox();
  const copy = pendingCopy();
  const eventContent = copy
    ? // The clipboard still has its old content.
      { ...NO_EVENT_CONTENT, html: copy.html }
    : event?.clipboardData
      ? readPasteEvent(event.clipboardData)
      : NO_EVENT_CONTENT;

  // In a browser, reading the clipboard asks for permission and gives nothing that the event hasn't.
  const hasAllContent = eventContent !== NO_EVENT_CONTENT && !window.morlavex;
  let reading: Promise<ClipboardContent> | undefined = hasAllContent
    ? Promise.resolve(EMPTY_CLIPBOARD)
    : undefined;
  let isRefused = false;
  const read = () => {
    reading ??= readClipboard().catch((error) => {
      console.debug('Clipboard IPC fallback failed:', error);
      isRefused = error.name === 'NotAllowedError';
      return EMPTY_CLIPBOARD;
    });
    return reading;
  };

  // With copied nodes or files in the event, the clipboard, which may hold large files, isn't read
  // again.
  const hasNodesOrFiles =
    eventContent.html.includes(COMMENT_START) || (!eventContent.html && hasFiles(eventContent));
  const html = hasNodesOrFiles ? eventContent.html : (await read()).html;
  const copied = parseCanvasClipboardHtml(html || eventContent.html)?.nodes ?? [];
  const place = (nodes: readonly WorkflowNode[]) => {
    const current = canvas.getState();
    // Another project may have been opened since the paste.
    if (current.openings !== openings) return;
    canvas.edit({ kind: 'add', nodes: offsetFromOthers(nodes, current.nodes) });
    speak('Pasted');
    canvas.select(nodes.map(({ id }) => id));
  };
  if (copied.length > 0) {
    if (copied.length > AT_ONCE) {
      // Reading and placing them take long, so the window can answer in between. A key that is pressed
      // meanwhile must not reach the originals.
      canvas.select([]);
      await new Promise((done) => setTimeout(done));
    }
    place(centreNodesOn(remapPastedNodes(copied), point));
    return true;
  }

  const picture = hasFiles(eventContent) ? '' : (await read()).imageDataUrl;
  const files = picture ? [await fileOf(picture)] : eventContent.files;
  const text =
    files.length > 0 || eventContent.text.trim() ? eventContent.text : (await read()).text;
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
    return [...offsetFromOthers(placeInRows(nodes, point, visible), others)];
  };
  if (files.length === 0) place(arrange([createNodeForText(text)]));
  else await showOutcome(addFiles(files.map(renamePicture), { arrange, isSelected: true }));
  return true;
}

const hasFiles = ({ files }: PasteEventContent) => files.length > 0;

const PICTURE = 'Pasted Image';

const fileOf = async (dataUrl: string) => {
  const picture = await dataUrlToBlob(dataUrl);
  return new File([picture], PICTURE, { type: picture.type });
};

/** Pasted pictures get a name of ours: they have none, or one that the browser made up. */
const renamePicture = (file: File) =>
  file.type.startsWith('image/') ? new File([file], PICTURE, { type: file.type }) : file;
