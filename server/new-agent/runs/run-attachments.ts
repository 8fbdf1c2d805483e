/*
 * Turns attachments of unknown shape into records with known fields and limited sizes. Entries
 * that are not objects are dropped, while a field of the wrong type is left out without losing the
 * rest of its attachment.
 */
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { fieldsOf, listOf, numberOf, textOf, withoutUndefined } from '../../../shared/fields.ts';

export const MOST_ATTACHMENTS = 12;
const MOST_URLS = 8;
const PREVIEW_KINDS = ['image', 'video', 'audio'] as const;

/** Checks the attachments of a message and keeps only their known fields. */
export function sanitizeRunAttachments(given: unknown): AgentRunAttachment[] {
  // Filters before cutting, so unusable entries take no places: three nulls followed by twelve
  // objects still give twelve attachments.
  return listOf(given)
    .filter((one) => one && typeof one === 'object')
    .slice(0, MOST_ATTACHMENTS)
    .map(sanitizeAttachment);
}

function sanitizeAttachment(given: unknown): AgentRunAttachment {
  const attachment = fieldsOf(given);
  return withoutUndefined({
    id: cut(attachment.id, 200),
    nodeId: cut(attachment.nodeId, 120),
    kind: cut(attachment.kind, 80),
    name: cut(attachment.name, 160) ?? 'Attachment',
    mediaType: cut(attachment.mediaType, 80),
    description: cut(attachment.description, 600),
    variantIndex: numberOf(attachment.variantIndex),
    variantCount: numberOf(attachment.variantCount),
    previewUrl: urlOf(attachment.previewUrl),
    previewUrls: urlsOf(attachment.previewUrls),
    previewKind: PREVIEW_KINDS.find((kind) => kind === attachment.previewKind),
    imageUrls: urlsOf(attachment.imageUrls),
    videoUrl: urlOf(attachment.videoUrl),
    audioUrl: urlOf(attachment.audioUrl),
  });
}

/**
 * An empty text becomes undefined, which is what lets a missing name fall back to 'Attachment'.
 */
const cut = (value: unknown, length: number) => textOf(value).slice(0, length) || undefined;
const isText = (value: unknown): value is string => typeof value === 'string';
const urlOf = (value: unknown) => (isText(value) ? value : undefined);
/**
 * Entries that are not text are removed before the first eight are taken. Anything but an array
 * gives undefined, not an empty list.
 */
const urlsOf = (value: unknown) =>
  Array.isArray(value) ? value.filter(isText).slice(0, MOST_URLS) : undefined;
