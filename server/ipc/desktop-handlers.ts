/*
 * Answers the requests that need the desktop, by way of the shell services for dialogs, clipboard,
 * microphone and updates. Reading and writing media is left to the media sources. Both ways of
 * saving share the remembered folder: each opens its dialog there and stores the new choice before
 * it writes. A cancelled dialog is an ordinary answer, while a failure is thrown to the caller.
 */
import { basename, dirname, extname, join } from 'node:path';
import { withPicture } from '../../shared/clipboard-html.ts';
import { Failure } from '../../shared/failure.ts';
import { sentenceOf } from '../../shared/failure-text.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import { formatOfExtension } from '../../shared/media-types.ts';
import {
  getUniqueTargetPath,
  type MediaSources,
  sanitizeSaveFilename,
} from '../services/library/media-source.ts';
import { openPicture } from '../utils/pictures.ts';
import type { ShellServices } from './process-services.ts';
import type { SaveFolder } from './save-folder.ts';

interface Dependencies {
  shell: Pick<
    ShellServices,
    | 'showOpenDialog'
    | 'showSaveDialog'
    | 'readClipboard'
    | 'writeClipboard'
    | 'microphoneAccess'
    | 'askForMicrophone'
    | 'updateState'
    | 'checkForUpdates'
    | 'installUpdate'
  >;
  mediaSources: Pick<MediaSources, 'readSourceBuffer' | 'saveSource'>;
  saveFolder: SaveFolder;
  /**
   * Only `darwin` makes a difference, where access to the microphone has to be asked for.
   */
  platform?: NodeJS.Platform;
}

/** The handlers for saving files, the clipboard, the microphone and updates. */
export function createDesktopHandlers({
  shell,
  mediaSources,
  saveFolder,
  platform = process.platform,
}: Dependencies) {
  return {
    'save-media-to-device': async ({ sourceUrl, defaultFilename }) => {
      const filename = sanitizeSaveFilename(defaultFilename);
      // Without a remembered folder the path is just the filename, since joining an empty string
      // adds nothing, and the dialog picks the folder.
      const { canceled, filePath } = await shell.showSaveDialog({
        title: 'Save to Device',
        defaultPath: join((await saveFolder.find()) ?? '', filename),
        buttonLabel: 'Save',
        properties: ['createDirectory', 'showOverwriteConfirmation'],
      });
      if (canceled || !filePath) return { success: false, canceled: true };
      const path = withEnding(filePath, filename);
      saveFolder.remember(dirname(path));
      // The path is passed on as it is, without a search for a free name, because the dialog has
      // already asked whether to replace a file there.
      await mediaSources.saveSource(sourceUrl, dirname(path), () => path);
      return { success: true, filePath: path };
    },

    'save-all-media-to-device': async ({ items }) => {
      const { canceled, filePaths } = await shell.showOpenDialog({
        title: 'Save All to Device',
        defaultPath: await saveFolder.find(),
        buttonLabel: 'Save All',
        properties: ['openDirectory', 'createDirectory'],
      });
      // The dialog doesn't allow several selections, so the first path is the folder.
      const [directory] = filePaths;
      if (canceled || !directory) return { success: false, canceled: true };
      saveFolder.remember(directory);
      const savedFiles: string[] = [];
      // Holds the latest failure only. With several, the message at the end explains the last one.
      let cause: unknown;
      for (const { sourceUrl, defaultFilename } of items) {
        // Looks for the name when the item is saved, not beforehand, so it sees the files saved
        // just before. Two items called `a.txt` become `a.txt` and `a_2.txt`.
        const findName = () => getUniqueTargetPath(directory, defaultFilename);
        try {
          savedFiles.push(await mediaSources.saveSource(sourceUrl, directory, findName));
        } catch (error) {
          cause = error;
          // Each further file would first fill the room that is left, which takes minutes on a slow disk.
          if ((error as Failure).code === 'ENOSPC') break;
        }
      }
      // One failure is enough to throw, but the files saved until then stay in the folder and are
      // counted in the message, as in "2 of 3 files are saved."
      if (!cause) return { success: true, directory, savedFiles };
      const verb = savedFiles.length === 1 ? 'is' : 'are';
      const message = `${savedFiles.length} of ${items.length} files ${verb} saved.`;
      throw new Failure(`${message} ${sentenceOf(cause)}`, { cause });
    },

    'microphone-access': async () => {
      if (platform !== 'darwin') return { granted: true, status: 'granted' };
      const { status } = await shell.microphoneAccess();
      if (status === 'granted') return { granted: true, status };
      if (status === 'denied' || status === 'restricted') {
        const message =
          'Enable microphone access for Morlavex in System Settings to use voice input.';
        return { granted: false, status, message };
      }
      // Reached when the system has not decided yet, as with `not-determined`. After a refusal the
      // person isn't asked again, but sent to the settings above.
      const { isAllowed } = await shell.askForMicrophone();
      if (isAllowed) return { granted: true, status: 'granted' };
      // The status read before the question is out of date by now, so it is read again. For a
      // refusal it then says `denied` instead of `not-determined`.
      return {
        granted: false,
        ...(await shell.microphoneAccess()),
        message: 'Microphone access is required for voice input.',
      };
    },

    'updater-state': () => shell.updateState(),
    'check-for-updates': () => shell.checkForUpdates(),
    'install-update': async () => ({ success: (await shell.installUpdate()).isStarted }),

    'read-clipboard': async () => {
      // A clipboard may lack any of the parts. Each missing one becomes an empty string, so the
      // answer has the same fields every time.
      const { text = '', html = '', bytes } = await shell.readClipboard();
      return { text, html, imageDataUrl: bytes?.length ? pngDataUrl(bytes) : '' };
    },

    'write-clipboard': async ({ text, html, imageDataUrl, imageSourceUrl }) => {
      // An empty data URL also falls through to the source URL. If neither is given, only the text
      // and the HTML are written.
      const imageSource = imageDataUrl || imageSourceUrl;
      const image = imageSource && (await mediaSources.readSourceBuffer(imageSource));
      // The conversion must come before the write, so that an unreadable picture leaves the old
      // clipboard content in place.
      const bytes = image ? await pngOf(image) : undefined;
      const dataUrl = bytes && pngDataUrl(bytes);
      await shell.writeClipboard({ text, html: withPicture(html, dataUrl), bytes });
      return { success: true };
    },
  } satisfies Partial<Handlers>;
}

/**
 * The chosen path, with the file's own ending if the person has typed none. The dialog has then not asked
 * about a file of that name, so none is replaced.
 */
function withEnding(path: string, filename: string) {
  // For a suggested `Fox_1.png`, the path `fox` gets `.png`, `fox.JPG` stays because its format is
  // known, and `fox v1.2` becomes `fox v1.2.png` because `.2` is none. A suggestion without an
  // ending leaves the path as typed.
  const [typed, ending] = [extname(path), extname(filename)];
  if (typed.toLowerCase() === ending || formatOfExtension(typed)) return path;
  return ending ? getUniqueTargetPath(dirname(path), `${basename(path)}${ending}`) : path;
}

/** Lets the person choose files with one of the extensions. */
export async function selectDocumentFiles(
  shell: Pick<ShellServices, 'showOpenDialog'>,
  extensions: readonly string[],
) {
  // The filter takes extensions without the dot, so `.md` is passed as `md`.
  const { canceled, filePaths } = await shell.showOpenDialog({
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

const pngDataUrl = (bytes: Uint8Array) =>
  `data:image/png;base64,${Buffer.from(bytes).toString('base64')}`;

/** Converts a picture to PNG, the only format for the clipboard. */
async function pngOf(image: Buffer) {
  // Covers the encoding as well as the opening, since sharp decodes the pixels only when the
  // output is made. The inner `await` is needed for the catch to see that failure.
  try {
    const picture = await openPicture(image);
    // The orientation noted in the picture is applied to its pixels, so it looks right where that
    // note is ignored. The low compression level favours speed over size.
    return await picture.autoOrient().png({ compressionLevel: 1 }).toBuffer();
  } catch {
    throw new Failure('The selected node did not contain a readable image.');
  }
}
