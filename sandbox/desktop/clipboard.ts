/*
 * Gives access to the clipboard by running scripts in an open window's page. Contents cross to and
 * from it as base64 text keyed by type, which keeps binary formats intact. Reads and writes share
 * the queue in `last`.
 */
import { openWindows } from './open-windows.ts';
import { readClipboard, writeClipboard } from './page-script.js';
import { failOnUnknownParts } from './strict.ts';

type Content = string | Blob | Promise<string | Blob>;

export class ClipboardItem {
  readonly types: string[];
  private readonly contents: Record<string, Content>;

  constructor(contents: Record<string, Content>) {
    this.types = Object.keys(contents);
    this.contents = contents;
  }

  async getType(type: string) {
    const content = await this.contents[type];
    if (content === undefined) throw new Error(`The type '${type}' was not found`);
    return typeof content === 'string' ? new Blob([content], { type }) : content;
  }
}

let last: Promise<unknown> = Promise.resolve();

/** Runs one call after the other, since each call takes the page's focus away when it ends. */
function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  // `work` is given for both outcomes, so a failed call rejects for its own caller but doesn't
  // stop the next one from starting.
  const result = last.then(work, work);
  last = result;
  return result;
}

/** The system's clipboard, used through the page of the first window. */
export const clipboard = failOnUnknownParts('clipboard', {
  async read() {
    const content: Record<string, string> = await inTurn(() => page().callInPage(readClipboard));
    const blobs = Object.entries(content).map(([type, data]) => [
      type,
      new Blob([Buffer.from(data, 'base64')], { type }),
    ]);
    // An empty clipboard gives no item; otherwise one item holds all formats.
    return blobs.length > 0 ? [new ClipboardItem(Object.fromEntries(blobs))] : [];
  },

  async write(items: ClipboardItem[]) {
    // Everything is encoded before the call queues. When two items share a type, the later one's
    // data replaces the earlier's.
    const content: Record<string, string> = {};
    for (const item of items) {
      for (const type of item.types) {
        const blob = await item.getType(type);
        content[type] = Buffer.from(await blob.arrayBuffer()).toString('base64');
      }
    }
    await inTurn(() => page().callInPage(writeClipboard, content));
  },
});

function page() {
  const [window] = openWindows;
  if (!window) throw new Error('Without a window the stand-in has no clipboard');
  return window.webContents;
}
