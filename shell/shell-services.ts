/*
 * Gives another process access to dialogs, the clipboard, microphone permission, page events and
 * the start-up trace. The functions keep no state between calls.
 */
import { BrowserWindow, ClipboardItem, clipboard, systemPreferences } from 'electron';
import type { ShellServices } from '../server/ipc/process-services.ts';
import { showOpenDialog, showSaveDialog } from './dialogs.ts';
import { pushToPage } from './page-events.ts';
import { traceStartup } from './startup-trace.ts';

/**
 * The desktop functions that only Electron's main process has, for the process that answers the
 * page's requests.
 */
export const desktopServices = {
  showOpenDialog,
  showSaveDialog,

  async readClipboard() {
    const items = await clipboard.read();
    // Takes the first item that offers the type, so text and picture may come from different
    // items. A type that no item offers gives undefined.
    const read = async (type: string) =>
      (await items.find(({ types }) => types.includes(type))?.getType(type)) as Blob | undefined;
    const picture = await read('image/png');
    return {
      text: await (await read('text/plain'))?.text(),
      html: await (await read('text/html'))?.text(),
      bytes: picture && new Uint8Array(await picture.arrayBuffer()),
    };
  },

  async writeClipboard({ text, html, bytes }) {
    // All formats go into one item, as several forms of the same content. An empty or absent value
    // adds no key, so that format is left out.
    const item = new ClipboardItem({
      ...(text && { 'text/plain': text }),
      ...(html && { 'text/html': html }),
      ...(bytes && { 'image/png': new Blob([new Uint8Array(bytes)], { type: 'image/png' }) }),
    });
    await clipboard.write([item]);
  },

  microphoneAccess: async () => ({ status: systemPreferences.getMediaAccessStatus('microphone') }),
  askForMicrophone: async () => ({
    isAllowed: await systemPreferences.askForMediaAccess('microphone'),
  }),
  /** Sends an event to the first open window. */
  async pushToPage({ name, payload }) {
    // With no window open the list is empty and the event is dropped, not kept for later. The
    // caller learns this from `isDelivered`.
    const [window] = BrowserWindow.getAllWindows();
    if (!window || window.isDestroyed()) return { isDelivered: false };
    pushToPage(window.webContents, name, payload);
    return { isDelivered: true };
  },
  traceStartup: async ({ stage }) => traceStartup(stage),
} satisfies Partial<ShellServices>;
