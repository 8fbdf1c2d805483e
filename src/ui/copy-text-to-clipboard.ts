import { copyPlainText } from '../backend/browser/copy-plain-text.ts';
import { writeClipboard } from '../backend/clipboard.ts';

/** Copies a text, and beside it the same words as HTML, which letters and documents take. */
export async function copyTextToClipboard(text: string, html?: string) {
  if (window.morlavex || html) await writeClipboard({ text, html });
  else await copyPlainText(text);
}
