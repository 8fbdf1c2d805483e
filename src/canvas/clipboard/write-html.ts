import type { WorkflowNode } from '../../../shared/workflow-node.ts';

/** The copied nodes are in an HTML comment: other programs show the text, a canvas reads the nodes. */
export const COMMENT_START = '<!--morlavex-canvas-clipboard:';
export const COMMENT_END = '-->';

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#039;',
  '\n': '<br>',
};

const escapeHtml = (text: string) => text.replace(/[&<>"'\n]/g, (sign) => ENTITIES[sign] ?? sign);

export function buildCanvasClipboardHtml(nodes: readonly WorkflowNode[], text: string) {
  const payload = encodeBase64(JSON.stringify({ version: 1, nodes }));
  return `${COMMENT_START}${payload}${COMMENT_END}<div>${escapeHtml(text)}</div>`;
}

/** `String.fromCharCode` takes a limited number of arguments. */
const SLICE = 32_768;

function encodeBase64(text: string) {
  const bytes = new TextEncoder().encode(text);
  let binary = '';
  for (let start = 0; start < bytes.length; start += SLICE) {
    binary += String.fromCharCode(...bytes.subarray(start, start + SLICE));
  }
  return btoa(binary);
}
