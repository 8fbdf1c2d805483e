import { fromBase64 } from '../../../shared/base64.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { readNodes } from '../../document/files/read-document.ts';
import { COMMENT_END, COMMENT_START } from './write-html.ts';

interface CanvasClipboard {
  version: 1;
  nodes: WorkflowNode[];
}

/**
 * The copied nodes in a piece of HTML. Any web page can put such HTML on the clipboard, so each node is
 * checked.
 */
export function parseCanvasClipboardHtml(html: string): CanvasClipboard | undefined {
  const [, afterStart] = splitOnce(html, COMMENT_START);
  const [payload, afterEnd] = splitOnce(afterStart ?? '', COMMENT_END);
  if (afterEnd === undefined) return undefined;
  try {
    const { version, nodes } = JSON.parse(decodeBase64(payload));
    if (version !== 1 || !Array.isArray(nodes)) return undefined;
    return { version, nodes: readNodes(nodes) };
  } catch {
    return undefined;
  }
}

function splitOnce(text: string, separator: string): [string, string?] {
  const index = text.indexOf(separator);
  return index < 0 ? [text] : [text.slice(0, index), text.slice(index + separator.length)];
}

const decodeBase64 = (text: string) =>
  new TextDecoder('utf-8', { fatal: true }).decode(fromBase64(text));
