import type { Clipboard, ClipboardItem, Dialog, SystemPreferences } from 'electron';
import { Failure } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import {
  getUniqueTargetPath,
  type MediaSources,
  sanitizeSaveFilename,
} from '../services/media-source.ts';

interface Dependencies {
  dialog: Pick<Dialog, 'showOpenDialog' | 'showSaveDialog'>;
  clipboard: Pick<Clipboard, 'read' | 'write'>;
  ClipboardItem: typeof ClipboardItem;
  systemPreferences: Pick<SystemPreferences, 'getMediaAccessStatus' | 'askForMediaAccess'>;
  mediaSources: Pick<MediaSources, 'readSourceBuffer' | 'writeSourceToFile'>;
  platform?: NodeJS.Platform;
}

/** What the page asks of the desktop itself: saving files, the clipboard and the microphone. */
export function createDesktopHandlers({
  dialog,
  clipboard,
  ClipboardItem,
  systemPreferences,
  mediaSources,
  platform = process.platform,
}: Dependencies): Handlers {
  return {
    'save-media-to-device': async ({ sourceUrl, defaultFilename }) => {
      const { canceled, filePath } = await dialog.showSaveDialog({
        title: 'Save to Device',
        defaultPath: sanitizeSaveFilename(defaultFilename),
        buttonLabel: 'Save',
        properties: ['createDirectory', 'showOverwriteConfirmation'],
      });
      if (canceled || !filePath) return { success: false, canceled: true };
      await mediaSources.writeSourceToFile(sourceUrl, filePath);
      return { success: true, filePath };
    },

    'save-all-media-to-device': async ({ items }) => {
      const { canceled, filePaths } = await dialog.showOpenDialog({
        title: 'Save All to Device',
        buttonLabel: 'Save All',
        properties: ['openDirectory', 'createDirectory'],
      });
      const [directory] = filePaths;
      if (canceled || !directory) return { success: false, canceled: true };
      const savedFiles: string[] = [];
      for (const { sourceUrl, defaultFilename } of items) {
        const path = getUniqueTargetPath(directory, defaultFilename);
        await mediaSources.writeSourceToFile(sourceUrl, path);
        savedFiles.push(path);
      }
      return { success: true, directory, savedFiles };
    },

    'microphone-access': async () => {
      if (platform !== 'darwin') return { granted: true, status: 'granted' };
      const status = systemPreferences.getMediaAccessStatus('microphone');
      if (status === 'granted') return { granted: true, status };
      if (status === 'denied' || status === 'restricted') {
        const message =
          'Enable microphone access for Morlavex in System Settings to use voice input.';
        return { granted: false, status, message };
      }
      if (await systemPreferences.askForMediaAccess('microphone')) {
        return { granted: true, status: 'granted' };
      }
      return {
        granted: false,
        status: systemPreferences.getMediaAccessStatus('microphone'),
        message: 'Microphone access is required for voice input.',
      };
    },

    'read-clipboard': async () => {
      const items = await clipboard.read();
      const read = async (type: string) =>
        (await items.find(({ types }) => types.includes(type))?.getType(type)) as Blob | undefined;
      const image = await read('image/png');
      return {
        text: (await (await read('text/plain'))?.text()) ?? '',
        html: (await (await read('text/html'))?.text()) ?? '',
        imageDataUrl: image?.size ? `data:image/png;base64,${await base64Of(image)}` : '',
      };
    },

    'write-clipboard': async ({ text, html, imageDataUrl, imageSourceUrl }) => {
      const imageSource = imageDataUrl || imageSourceUrl;
      const image = imageSource && (await mediaSources.readSourceBuffer(imageSource));
      await clipboard.write([
        new ClipboardItem({
          ...(text && { 'text/plain': text }),
          ...(html && { 'text/html': html }),
          ...(image && { 'image/png': await pngOf(image) }),
        }),
      ]);
      return { success: true };
    },
  };
}

/** The files that the user chooses among those with one of the extensions. */
export async function selectDocumentFiles(
  dialog: Pick<Dialog, 'showOpenDialog'>,
  extensions: readonly string[],
) {
  const { canceled, filePaths } = await dialog.showOpenDialog({
    title: 'Attach files to Morly',
    buttonLabel: 'Attach Files',
    properties: ['openFile', 'multiSelections'],
    filters: [
      {
        name: 'Supported Files',
        extensions: extensions.map((extension) => extension.replace(/^\./, '')),
      },
    ],
  });
  return canceled ? [] : filePaths;
}

const base64Of = async (blob: Blob) => Buffer.from(await blob.arrayBuffer()).toString('base64');

/** Clipboards take pictures as PNG only. */
async function pngOf(image: Buffer) {
  // Loaded with the first copied picture, since it would hold up the start.
  const { default: sharp } = await import('sharp');
  try {
    const png = await sharp(image).autoOrient().png({ compressionLevel: 1 }).toBuffer();
    return new Blob([new Uint8Array(png)], { type: 'image/png' });
  } catch {
    throw new Failure('The selected node did not contain a readable image.');
  }
}
