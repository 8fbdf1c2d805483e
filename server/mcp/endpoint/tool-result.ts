/*
 * Shapes an outcome into the text and structured content of a tool result, with its error texts
 * passed through sentenceOf on the way.
 */
import { sentenceOf } from '../../../shared/failure-text.ts';
import type { McpOutcome } from '../../../shared/mcp/types.ts';

export type McpContent =
  { type: 'text'; text: string } | { type: 'image'; mimeType: 'image/jpeg'; data: string };

export interface McpToolResult {
  [field: string]: unknown;
  content: McpContent[];
  structuredContent?: McpOutcome;
  isError?: true;
}

const MANAGED_FALLBACK =
  'Operation failed. Check Morlavex for details; read getCanvas before retrying.';
/**
 * Used when managed is false, as for calls that need no canvas; it points to the request ID, not
 * to getCanvas.
 */
const OWN_KEY_FALLBACK =
  'Operation failed. Check Morlavex for details; reuse the request ID after an uncertain submission.';

/**
 * Turns an outcome into an MCP result. Error texts are cleaned, as they may repeat secrets that
 * were sent.
 */
export function toResult(result: McpOutcome, managed = true): McpToolResult {
  const fallback = managed ? MANAGED_FALLBACK : OWN_KEY_FALLBACK;
  // Not an arrow function, because JSON.stringify passes the object that holds the key as this.
  const text = JSON.stringify(result, function (this: Record<string, unknown>, key, value) {
    const isError =
      key === 'error' ||
      key === 'errorMessage' ||
      (key === 'reason' && this.status === 'skipped_model_unavailable');
    if (!isError || typeof value !== 'string') return value;
    return sentenceOf(value, fallback);
  });
  // Parsed back from the text, so both forms carry the same cleaned values.
  const safe: McpOutcome = JSON.parse(text);
  return {
    content: [{ type: 'text', text }],
    structuredContent: safe,
    ...(safe.ok === false && { isError: true }),
  };
}
