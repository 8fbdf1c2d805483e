import { toBase64 } from '../../../shared/base64.ts';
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
  const payload = toBase64(new TextEncoder().encode(JSON.stringify({ version: 1, nodes })));
  return `${COMMENT_START}${payload}${COMMENT_END}<div>${escapeHtml(text)}</div>`;
}
