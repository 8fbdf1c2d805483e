/*
 * Rebuilds unchecked history entries as clean ones, leaving out other roles and entries with
 * neither words nor attachments. The cut to the latest twelve comes last, so entries that are
 * dropped don't take up a place.
 */
import type { ConversationEntry } from '../../../shared/agent/run.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { sanitizeRunAttachments } from './run-attachments.ts';

const LONGEST_HISTORY = 12;

/** The latest messages of both sides, with their attachments. */
export function sanitizeConversationHistory(entries: readonly unknown[]): ConversationEntry[] {
  return entries
    .flatMap((entry): ConversationEntry[] => {
      const { role, content, text, ...given } = fieldsOf(entry);
      if (role !== 'user' && role !== 'assistant') return [];
      const attachments = sanitizeRunAttachments(given.attachments);
      // The text field counts when content is null or undefined; an empty content stays empty.
      const said: ConversationEntry = { role, content: String(content ?? text ?? '') };
      return [attachments.length ? { ...said, attachments } : said];
    })
    .filter(({ content, attachments }) => content.trim() || attachments)
    .slice(-LONGEST_HISTORY);
}
