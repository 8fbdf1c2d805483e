import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ClipboardItem } from 'electron';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Payload, RequestName } from '../../shared/ipc-contracts.ts';
import { validateIpcPayload } from '../../shared/ipc-contracts.ts';
import { createMediaSources } from '../services/media-source.ts';
import { createDesktopHandlers, selectDocumentFiles } from './desktop-handlers.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'desktop-'));
});
afterEach(() => rmSync(root, { recursive: true }));

/** As the desktop runtime has it. */
class Item {
  readonly content: Record<string, string | Blob>;
  constructor(content: Record<string, string | Blob>) {
    this.content = content;
  }
  get types() {
    return Object.keys(this.content);
  }
  async getType(type: string) {
    const value = this.content[type];
    if (value === undefined) throw new Error(`No ${type}`);
    return new Blob([value], { type });
  }
}

function desktop(platform: NodeJS.Platform = 'linux') {
  let copied: ClipboardItem[] = [];
  const dialog = { showOpenDialog: vi.fn(), showSaveDialog: vi.fn() };
  const systemPreferences = { getMediaAccessStatus: vi.fn(), askForMediaAccess: vi.fn() };
  const handlers = createDesktopHandlers({
    dialog,
    clipboard: {
      read: async () => copied,
      write: async (items) => {
        copied = items;
      },
    },
    ClipboardItem: Item as unknown as typeof ClipboardItem,
    systemPreferences,
    mediaSources: createMediaSources(join(root, 'library')),
    platform,
  });
  const ask = async <Name extends RequestName>(name: Name, payload: Payload<Name>) =>
    handlers[name]?.(validateIpcPayload(name, payload) as never);
  return { ask, dialog, systemPreferences };
}

const text = (content: string) => `data:text/plain,${content}`;

test('saves one file where the user says, or nowhere', async () => {
  const { ask, dialog } = desktop();
  const filePath = join(root, 'a.txt');
  const save = () =>
    ask('save-media-to-device', { sourceUrl: text('a'), defaultFilename: 'a/b.txt' });
  dialog.showSaveDialog.mockResolvedValueOnce({ canceled: true, filePath: '' });
  expect(await save()).toEqual({ success: false, canceled: true });
  expect(readdirSync(root)).toEqual([]);
  dialog.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath });
  expect(await save()).toEqual({ success: true, filePath });
  expect(dialog.showSaveDialog.mock.lastCall?.[0]).toMatchObject({ defaultPath: 'a_b.txt' });
  expect(readdirSync(root)).toEqual(['a.txt']);
});

test('saves all files beside each other, and keeps those before a failure', async () => {
  const { ask, dialog } = desktop();
  const item = (sourceUrl: string) => ({ sourceUrl, defaultFilename: 'a.txt' });
  dialog.showOpenDialog.mockResolvedValue({ canceled: false, filePaths: [root] });
  expect(
    await ask('save-all-media-to-device', { items: [item(text('1')), item(text('2'))] }),
  ).toEqual({
    success: true,
    directory: root,
    savedFiles: [join(root, 'a.txt'), join(root, 'a_2.txt')],
  });
  await expect(
    ask('save-all-media-to-device', { items: [item(text('3')), item('data:'), item(text('4'))] }),
  ).rejects.toThrow('Invalid data URL.');
  expect(readdirSync(root)).toEqual(['a.txt', 'a_2.txt', 'a_3.txt']);
});

test.each(['png', 'jpeg', 'webp', 'gif', 'avif', 'tiff'] as const)(
  'a copied %s picture can be pasted',
  async (format) => {
    const picture = sharp({ create: { width: 3, height: 2, channels: 3, background: 'red' } });
    const bytes = await picture.toFormat(format).toBuffer();
    const { ask } = desktop();
    await ask('write-clipboard', {
      text: 'A cat',
      imageSourceUrl: `data:image/${format};base64,${bytes.toString('base64')}`,
    });
    const pasted = (await ask('read-clipboard', {})) as { text: string; imageDataUrl: string };
    expect(pasted).toMatchObject({ text: 'A cat', html: '' });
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
  await ask('write-clipboard', { html: '<b>old</b>' });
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
    const { ask, systemPreferences } = desktop(platform);
    for (const status of statuses)
      systemPreferences.getMediaAccessStatus.mockReturnValueOnce(status);
    systemPreferences.askForMediaAccess.mockResolvedValue(allows);
    expect(await ask('microphone-access', {})).toEqual(answer);
    expect(systemPreferences.askForMediaAccess).toHaveBeenCalledTimes(allows === undefined ? 0 : 1);
  },
);

test('offers the supported documents', async () => {
  const { dialog } = desktop();
  dialog.showOpenDialog.mockResolvedValueOnce({ canceled: false, filePaths: ['/a.md'] });
  expect(await selectDocumentFiles(dialog, ['.md', '.pdf'])).toEqual(['/a.md']);
  expect(dialog.showOpenDialog.mock.lastCall?.[0]).toMatchObject({
    filters: [{ extensions: ['md', 'pdf'] }],
  });
  dialog.showOpenDialog.mockResolvedValueOnce({ canceled: true, filePaths: ['/a.md'] });
  expect(await selectDocumentFiles(dialog, ['.md'])).toEqual([]);
});
