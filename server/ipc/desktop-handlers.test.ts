/*
 * Drives the desktop handlers with a faked shell, while the files are really written to temporary
 * folders. `desktop` builds the handlers and returns `ask`, which validates a payload before it
 * calls the handler, and the shell, whose dialogs answer what a test has set. The fake clipboard
 * keeps the last content written, so a test can read back what it copied. Both folders are new for
 * each test, but two calls of `desktop` within one test share them.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test, vi } from 'vitest';
import type { RequestName } from '../../shared/contracts/index.ts';
import { systemFailure } from '../../shared/failure-text.ts';
import { type Handlers, type Payload, validateIpcPayload } from '../../shared/ipc-contracts.ts';
import { createMediaSources } from '../services/library/media-source.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { createDesktopHandlers, selectDocumentFiles } from './desktop-handlers.ts';
import type { ClipboardContent } from './process-services.ts';
import { createSaveFolder } from './save-folder.ts';

let root: string;
let settings: string;
beforeEach(() => {
  root = temporaryFolder('desktop');
  settings = temporaryFolder('settings');
});

function desktop(
  platform: NodeJS.Platform = 'linux',
  mediaSources = createMediaSources(join(root, 'library')),
) {
  let copied: ClipboardContent = {};
  const shell = {
    showOpenDialog: vi.fn(),
    showSaveDialog: vi.fn(),
    microphoneAccess: vi.fn(),
    askForMicrophone: vi.fn(),
    updateState: vi.fn(),
    checkForUpdates: vi.fn(),
    installUpdate: vi.fn(),
    readClipboard: async () => copied,
    writeClipboard: async (content: ClipboardContent) => {
      copied = content;
    },
  };
  const handlers: Partial<Handlers> = createDesktopHandlers({
    shell,
    mediaSources,
    saveFolder: createSaveFolder(join(settings, 'save-folder.json')),
    platform,
  });
  // A name without a handler gives undefined instead of an error, because the handlers are
  // partial. The cast is there because the compiler can't match a payload to its handler while the
  // name is still generic.
  const ask = async <Name extends RequestName>(name: Name, payload: Payload<Name>) =>
    handlers[name]?.(validateIpcPayload(name, payload) as never);
  return { ask, shell };
}

/**
 * The part after the comma is the content, so a test needs neither a server nor a stored file as
 * its source.
 */
const text = (content: string) => `data:text/plain,${content}`;

test('saves one file where the user says, or nowhere', async () => {
  const { ask, shell } = desktop();
  const filePath = join(root, 'a.txt');
  const save = () =>
    ask('save-media-to-device', { sourceUrl: text('a'), defaultFilename: 'a/b.txt' });
  // Each answer is valid for one dialog only, so the cancelled save and the real one can follow
  // each other with the same `save`.
  shell.showSaveDialog.mockResolvedValueOnce({ canceled: true, filePath: '' });
  expect(await save()).toEqual({ success: false, canceled: true });
  expect(readdirSync(root)).toEqual([]);
  shell.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath });
  expect(await save()).toEqual({ success: true, filePath });
  // The slash would make `a` a folder, so it is replaced. No folder stands before the name,
  // because the cancelled save remembered none.
  expect(shell.showSaveDialog.mock.lastCall?.[0]).toMatchObject({ defaultPath: 'a_b.txt' });
  expect(readdirSync(root)).toEqual(['a.txt']);
});

test('both dialogs begin where files were last saved, while that folder is there', async () => {
  const phone = join(root, 'phone');
  mkdirSync(phone);
  const item = { sourceUrl: text('a'), defaultFilename: 'a.txt' };
  // This first set of handlers exists only to save once. The second set below shares nothing with
  // it but the paths of the folders, so it has to find the remembered place through the settings.
  const first = desktop();
  first.shell.showSaveDialog.mockResolvedValue({ canceled: false, filePath: join(phone, 'b.txt') });
  await first.ask('save-media-to-device', item);

  const { ask, shell } = desktop();
  shell.showSaveDialog.mockResolvedValue({ canceled: true, filePath: '' });
  shell.showOpenDialog.mockResolvedValue({ canceled: true, filePaths: [] });
  // Both dialogs are cancelled, and a cancelled dialog remembers nothing, so this can run twice
  // without changing the outcome. The save dialog gets the folder with the filename, the other one
  // the folder alone.
  const beginnings = async () => {
    await ask('save-media-to-device', item);
    await ask('save-all-media-to-device', { items: [item] });
    return [shell.showSaveDialog, shell.showOpenDialog].map(
      ({ mock }) => mock.lastCall?.[0].defaultPath,
    );
  };
  expect(await beginnings()).toEqual([join(phone, 'a.txt'), phone]);
  // Once the folder is gone, the save dialog gets the bare filename and the folder dialog gets no
  // path at all.
  rmSync(phone, { recursive: true });
  expect(await beginnings()).toEqual(['a.txt', undefined]);
});

// The suggested name ends in `.png`. `fox` has no ending and gets that one, but `fox.png` is
// taken, so it becomes `fox_2.png`. In `fox v1.2` the `.2` counts as an ending but is no media
// format, so `.png` is added. `.JPG` is a known format and stays as typed.
test.each([
  ['fox', 'fox_2.png'],
  ['fox v1.2', 'fox v1.2.png'],
  ['fox.JPG', 'fox.JPG'],
])('a name typed as %s is saved as %s', async (typed, saved) => {
  const { ask, shell } = desktop();
  writeFileSync(join(root, 'fox.png'), 'another');
  shell.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath: join(root, typed) });
  const item = { sourceUrl: text('a'), defaultFilename: 'Fox_1.png' };
  expect(await ask('save-media-to-device', item)).toMatchObject({ filePath: join(root, saved) });
  // The earlier file must still be there beside the new one. Both lists are sorted, so the order
  // in which the folder is read doesn't matter.
  expect(readdirSync(root).toSorted()).toEqual([saved, 'fox.png'].toSorted());
});

test('saves all files beside each other, also those after one that is missing', async () => {
  const { ask, shell } = desktop();
  const item = (sourceUrl: string) => ({ sourceUrl, defaultFilename: 'a.txt' });
  // The answer holds for every dialog of this test, since it saves twice into the same folder.
  shell.showOpenDialog.mockResolvedValue({ canceled: false, filePaths: [root] });
  expect(
    await ask('save-all-media-to-device', { items: [item(text('1')), item(text('2'))] }),
  ).toEqual({
    success: true,
    directory: root,
    savedFiles: [join(root, 'a.txt'), join(root, 'a_2.txt')],
  });
  // `data:` has no comma and so no content, which makes the second item fail. The third is still
  // saved, and the numbers go on from the two files of the first call, hence `a_3.txt` and
  // `a_4.txt`.
  await expect(
    ask('save-all-media-to-device', { items: [item(text('3')), item('data:'), item(text('4'))] }),
  ).rejects.toThrow('2 of 3 files are saved. Invalid data URL.');
  expect(readdirSync(root)).toEqual(['a.txt', 'a_2.txt', 'a_3.txt', 'a_4.txt']);
});

test('tries no further file once the disk is full', async () => {
  // Only the error code of a full disk matters here, so the media sources are faked and nothing is
  // written.
  const saveSource = vi.fn().mockRejectedValue(systemFailure('ENOSPC'));
  const { ask, shell } = desktop('linux', { saveSource, readSourceBuffer: vi.fn() });
  shell.showOpenDialog.mockResolvedValue({ canceled: false, filePaths: [root] });
  const items = ['1', '2'].map((name) => ({ sourceUrl: text(name), defaultFilename: name }));
  await expect(ask('save-all-media-to-device', { items })).rejects.toThrow(
    '0 of 2 files are saved. The disk is full.',
  );
  // The message would be the same if both items had been tried and had failed. Only the number of
  // calls shows that the second was left out.
  expect(saveSource).toHaveBeenCalledOnce();
});

test.each(['png', 'jpeg', 'webp', 'gif', 'avif', 'tiff'] as const)(
  'a copied %s picture can be pasted',
  async (format) => {
    // The picture is wider than high, so a result with swapped sides would not pass.
    const picture = sharp({ create: { width: 3, height: 2, channels: 3, background: 'red' } });
    const bytes = await picture.toFormat(format).toBuffer();
    const { ask } = desktop();
    await ask('write-clipboard', {
      text: 'A cat',
      html: '<b>A cat</b>',
      imageSourceUrl: `data:image/${format};base64,${bytes.toString('base64')}`,
    });
    const pasted = (await ask('read-clipboard', {})) as { text: string; imageDataUrl: string };
    // The copied HTML gets the picture appended as a data URL. It must equal the one that is read
    // back, because both are made from the same PNG bytes.
    const html = `<b>A cat</b><img src="${pasted.imageDataUrl}" alt="">`;
    expect(pasted).toMatchObject({ text: 'A cat', html });
    // The header is only a label, so the data is decoded as well to prove that it is a PNG of the
    // right size.
    const [header, data = ''] = pasted.imageDataUrl.split(',');
    expect(header).toBe('data:image/png;base64');
    expect(await sharp(Buffer.from(data, 'base64')).metadata()).toMatchObject({
      format: 'png',
      width: 3,
      height: 2,
    });
  },
);

test('copies nothing when the picture is none', async () => {
  const { ask } = desktop();
  // Gives the clipboard a content that the failed copy below must leave alone.
  await ask('write-clipboard', { html: '<b>old</b>' });
  // The source can be read, but its bytes are no picture. The conversion fails before the shell is
  // called, so the new text isn't written either.
  await expect(
    ask('write-clipboard', { text: 'new', imageDataUrl: text('no picture') }),
  ).rejects.toThrow('The selected node did not contain a readable image.');
  expect(await ask('read-clipboard', {})).toEqual({
    text: '',
    html: '<b>old</b>',
    imageDataUrl: '',
  });
});

const IN_SETTINGS = 'Enable microphone access for Morlavex in System Settings to use voice input.';

// `statuses` are the answers to successive questions about the access, so the last case reads
// `not-determined` first and `denied` after the person has refused. `allows` is what the person
// answers, and without it the person must not be asked at all.
test.each<{ platform: NodeJS.Platform; statuses: string[]; allows?: boolean; answer: object }>([
  { platform: 'linux', statuses: [], answer: { granted: true, status: 'granted' } },
  { platform: 'darwin', statuses: ['granted'], answer: { granted: true, status: 'granted' } },
  {
    platform: 'darwin',
    statuses: ['restricted'],
    answer: { granted: false, status: 'restricted', message: IN_SETTINGS },
  },
  {
    platform: 'darwin',
    statuses: ['not-determined'],
    allows: true,
    answer: { granted: true, status: 'granted' },
  },
  {
    platform: 'darwin',
    statuses: ['not-determined', 'denied'],
    allows: false,
    answer: {
      granted: false,
      status: 'denied',
      message: 'Microphone access is required for voice input.',
    },
  },
])(
  'microphone on $platform, $statuses: $answer',
  async ({ platform, statuses, allows, answer }) => {
    const { ask, shell } = desktop(platform);
    // Queues one answer per call. Linux has none, because the handler there doesn't ask the shell.
    for (const status of statuses) shell.microphoneAccess.mockResolvedValueOnce({ status });
    shell.askForMicrophone.mockResolvedValue({ isAllowed: allows });
    expect(await ask('microphone-access', {})).toEqual(answer);
    expect(shell.askForMicrophone).toHaveBeenCalledTimes(allows === undefined ? 0 : 1);
  },
);

test('offers the supported documents', async () => {
  const { shell } = desktop();
  shell.showOpenDialog.mockResolvedValueOnce({ canceled: false, filePaths: ['/a.md'] });
  expect(await selectDocumentFiles(shell, ['.md', '.pdf'])).toEqual(['/a.md']);
  expect(shell.showOpenDialog.mock.lastCall?.[0]).toMatchObject({
    filters: [{ extensions: ['md', 'pdf'] }],
  });
  // A cancelled dialog counts as no choice, even when it names a path.
  shell.showOpenDialog.mockResolvedValueOnce({ canceled: true, filePaths: ['/a.md'] });
  expect(await selectDocumentFiles(shell, ['.md'])).toEqual([]);
});
