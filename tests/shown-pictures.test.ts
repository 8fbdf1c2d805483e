import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { parseCanvasClipboardHtml } from '../src/canvas/clipboard/read-html.ts';
import { clipPath, picturePath } from './fixtures/pictures.ts';
import { askShell } from './kit/ask-shell.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({
  isShared: true,
  isSignedIn: true,
  prepare: ({ env, folder }) => {
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
  },
});

beforeEach(() => openNewCanvas(running.application.window));

const find = (testId: string) => running.application.window.getByTestId(testId);

const paste = (...nodes: WorkflowNode[]) => pasteNodes(running, ...nodes);
const readClipboard = () => askShell(running.application.window, 'read-clipboard');

/** The colours of a picture, whichever way it came. */
const coloursOf = async (picture: Buffer) =>
  (await sharp(picture).resize(8, 8).removeAlpha().raw().toBuffer()).toString('hex');

test('with one of four pictures stopped, the one in sight is copied, saved and built upon', async () => {
  const { window } = running.application;
  const results = ['dusk', 'night', 'dawn'].map((name) => picturePath(name, 900, 600));
  const [shown = ''] = results;
  await paste(
    makeNode('several', 'Image', {
      status: 'success',
      resultUrl: shown,
      resultUrls: results,
      resultAspectRatio: '3/2',
      imageVariations: [
        { status: 'failed', cancelled: true },
        ...results.map((url) => ({ status: 'success', url }) as const),
      ],
    }),
  );
  await find('canvas-node').hover();
  await window.getByTitle('Next image').click();
  await window.getByText('2 / 4').waitFor();
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  const wanted = await coloursOf(readFileSync(join(running.profile.libraryDir, shown.slice(9))));

  await find('canvas-node').click();
  await window.keyboard.press('Control+c');
  const copied = async () => {
    const data = (await readClipboard()).imageDataUrl.split(',')[1];
    return data && coloursOf(Buffer.from(data, 'base64'));
  };
  await expect.poll(copied).toBe(wanted);

  const filePath = join(running.profile.folder, 'saved.png');
  writeFileSync(join(running.profile.folder, 'dialogs'), JSON.stringify({ filePath }));
  await find('canvas-node').click({ button: 'right' });
  await find('context-menu-item-save-to-device').hover();
  await find('context-menu-item-this-item').click();
  await expect.poll(() => existsSync(filePath) && coloursOf(readFileSync(filePath))).toBe(wanted);

  await find('node-connector-right').click();
  await find('context-menu-item-image-node').click();
  await window.getByTitle('Image 2 of 4').waitFor();
  const input = await window.getByTitle('Image 2 of 4').locator('img').getAttribute('src');
  expect(input).toContain(shown.slice(1));
}, 120_000);

test('a still keeps its picture when its clip is deleted, and follows it again after undo', async () => {
  const { window } = running.application;
  await paste(
    makeNode('clip', 'Video', { status: 'success', resultUrl: clipPath('lake', 1280, 720) }),
  );
  await find('canvas-node').click();
  await find('node-connector-right').click();
  await find('context-menu-item-freeze-frame').click();
  const still = window.getByRole('img', { name: 'Freeze frame' });
  await still.waitFor();
  // The very end, where a clip has no picture any more.
  await find('freeze-frame-edit').click();
  await expect.poll(() => find('freeze-frame-time').isEnabled()).toBe(true);
  await find('freeze-frame-time').press('End');
  await find('freeze-frame-done').click();
  await still.waitFor();
  const fileOf = async (picture: typeof still) =>
    (await picture.getAttribute('src'))?.replace(/\?.*/, '');
  const file = await fileOf(still);

  await window.keyboard.press('Control+c');
  const copied = async () => parseCanvasClipboardHtml((await readClipboard()).html)?.nodes[0];
  await expect.poll(copied).toMatchObject({ type: 'Image', selectedVideoFrameTime: 1.95 });

  await find('canvas-node').first().click();
  await window.keyboard.press('Delete');
  const result = window.getByRole('img', { name: 'Generated' });
  await result.waitFor();
  expect(await fileOf(result)).toBe(file);
  await window.keyboard.press('Control+z');
  await still.waitFor();
}, 120_000);
