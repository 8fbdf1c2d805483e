import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { type ClipboardContent, readClipboard } from '../../backend/clipboard.ts';
import { dataUrlToBlob } from '../../backend/data-url.ts';
import { pendingCopy } from './copy.ts';
import { parseCanvasClipboardHtml } from './read-html.ts';
import { COMMENT_START } from './write-html.ts';

export type Pasted =
  | { kind: 'nodes'; nodes: readonly WorkflowNode[] }
  | { kind: 'files'; files: readonly File[] }
  | { kind: 'text'; text: string }
  | { kind: 'nothing'; reason: string };

/** The data of the browser's paste event, read at once: it is gone after the event. */
interface PasteEventContent {
  html: string;
  text: string;
  files: readonly File[];
}

const NO_CONTENT: PasteEventContent = { html: '', text: '', files: [] };
const EMPTY_CLIPBOARD: ClipboardContent = { text: '', html: '', imageDataUrl: '' };

/** Reads what is pasted: copied nodes, else pictures and other files, else a text. */
export async function readPasted(event?: ClipboardEvent): Promise<Pasted> {
  const sent = readEvent(event);
  const { html, text, files } = sent ?? NO_CONTENT;
  // In a browser, reading the clipboard asks for permission and gives nothing that the event hasn't.
  const clipboard = createClipboardReader(sent !== undefined && !window.morlavex);

  // With copied nodes or files in the event, the clipboard, which may hold large files, isn't read
  // again.
  const hasNodesOrFiles = html.includes(COMMENT_START) || (!html && files.length > 0);
  const found = hasNodesOrFiles ? html : (await clipboard.read()).html || html;
  const nodes = parseCanvasClipboardHtml(found)?.nodes ?? [];
  if (nodes.length > 0) return { kind: 'nodes', nodes };

  if (files.length > 0) return { kind: 'files', files: files.map(renamePicture) };
  const { imageDataUrl, text: copiedText } = await clipboard.read();
  if (imageDataUrl) return { kind: 'files', files: [await fileOf(imageDataUrl)] };
  const words = text.trim() ? text : copiedText;
  return words.trim()
    ? { kind: 'text', text: words }
    : { kind: 'nothing', reason: clipboard.whyEmpty() };
}

function readEvent(event: ClipboardEvent | undefined): PasteEventContent | undefined {
  const copy = pendingCopy();
  // The clipboard still has its old content.
  if (copy) return { ...NO_CONTENT, html: copy.html };
  const data = event?.clipboardData;
  if (!data) return undefined;
  return {
    html: data.getData('text/html'),
    text: data.getData('text/plain'),
    files: [...data.files],
  };
}

/** Reads the clipboard at most once, and only when it is needed. */
function createClipboardReader(isKnownEmpty: boolean) {
  let reading = isKnownEmpty ? Promise.resolve(EMPTY_CLIPBOARD) : undefined;
  let isRefused = false;
  return {
    read() {
      reading ??= readClipboard().catch((error) => {
        console.debug('Clipboard IPC fallback failed:', error);
        isRefused = error.name === 'NotAllowedError';
        return EMPTY_CLIPBOARD;
      });
      return reading;
    },
    whyEmpty: () =>
      isRefused
        ? 'Your browser keeps the clipboard from this page. Press Ctrl+V instead.'
        : 'There is nothing to paste. Copy nodes, a picture or a text first.',
  };
}

const PICTURE = 'Pasted Image';

const fileOf = async (dataUrl: string) => {
  const picture = await dataUrlToBlob(dataUrl);
  return new File([picture], PICTURE, { type: picture.type });
};

/** Pasted pictures get a name of ours: they have none, or one that the browser made up. */
const renamePicture = (file: File) =>
  file.type.startsWith('image/') ? new File([file], PICTURE, { type: file.type }) : file;
