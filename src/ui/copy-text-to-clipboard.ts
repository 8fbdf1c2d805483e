import { copyPlainText } from '../backend/browser/copy-plain-text.ts';
import { writeClipboard } from '../backend/clipboard.ts';

export async function copyTextToClipboard(text: string) {
  if (window.morlavex) await writeClipboard({ text });
  else await copyPlainText(text);
}
