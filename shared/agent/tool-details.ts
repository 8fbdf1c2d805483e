/*
 * Turns a text and the nodes it mentions into a line that is also cut into segments, some of which
 * carry a link. Plain lines go through a scan from left to right that links the first mention of
 * each label. Lines about connections get one segment for the whole connection if both ends have a
 * node id, and otherwise fall back to that scan. In either case the segments' texts, joined, give
 * the line's text.
 */
import { fieldsOf, textOf } from '../fields.ts';
import { type AgentToolNodeLabels, linkForRef, type NodeLink } from './agent-node-labels.ts';

/** One line of a tool card. */
export interface ToolDetail {
  text: string;
  segments: DetailSegment[];
}

/** A part of a line: plain text, a link to a node, or a link to a connection. */
export interface DetailSegment {
  text: string;
  nodeId?: string;
  sourceLabel?: string;
  targetLabel?: string;
  connection?: { parentId: string; childId: string };
}

export const toolDetail = (text: string, ...links: NodeLink[]): ToolDetail => ({
  text,
  segments: buildDetailSegments(text, links),
});

/** Splits a text into segments, in which the first mention of each node links to it. */
export function buildDetailSegments(text: string, links: readonly NodeLink[]): DetailSegment[] {
  const segments: DetailSegment[] = [];
  const open = links.filter(({ label }) => label);
  let cursor = 0;
  for (;;) {
    // The earliest mention wins, and at the same place the longer label, so "Owl 2" isn't linked
    // as "Owl".
    const next = open
      .map((link) => ({ link, start: text.indexOf(link.label, cursor) }))
      .filter(({ start }) => start >= 0)
      .sort((a, b) => a.start - b.start || b.link.label.length - a.link.label.length)[0];
    if (!next) break;
    const { link, start } = next;
    if (start > cursor) segments.push({ text: text.slice(cursor, start) });
    segments.push({ text: link.label, ...(link.nodeId && { nodeId: link.nodeId }) });
    cursor = start + link.label.length;
    // A used link is dropped, so later mentions stay plain. Two nodes with the same label take its
    // first and second mention in turn.
    open.splice(open.indexOf(link), 1);
  }
  // An empty text still gives one segment.
  if (cursor < text.length || segments.length === 0) segments.push({ text: text.slice(cursor) });
  return segments;
}

export function connectionDetails(
  connections: readonly unknown[],
  labels: AgentToolNodeLabels,
  { showRoles }: { showRoles: boolean },
): ToolDetail[] {
  return connections.map(fieldsOf).map((connection) => {
    const source = linkForRef(labels, connection.source);
    const target = linkForRef(labels, connection.target);
    const role = showRoles && textOf(connection.inputRole);
    const ends = `${source.label} to ${target.label}`;
    const suffix = role ? ` as ${role} input` : '';
    if (!source.nodeId || !target.nodeId) return toolDetail(ends + suffix, source, target);
    const edge: DetailSegment = {
      text: ends,
      sourceLabel: source.label,
      targetLabel: target.label,
      connection: { parentId: source.nodeId, childId: target.nodeId },
    };
    return { text: ends + suffix, segments: suffix ? [edge, { text: suffix }] : [edge] };
  });
}
