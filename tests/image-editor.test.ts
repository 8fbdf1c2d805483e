/*
 * Drives one whole session in the picture editor of a signed-in application: a pasted node's
 * picture is cropped, copied, moved and straightened, and the editor is left without keeping
 * anything. Positions are read from the screen as percents of the crop overlay, so the checks
 * don't hang on the window's size. Every step starts from what the one before it left, so their
 * order matters.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { picturePath } from './fixtures/pictures.ts';
import { askShell } from './kit/ask-shell.ts';
import { findBarriers } from './kit/axe.ts';
import { makeNode } from './kit/make-node.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isSignedIn: true });

const find = (name: string) => running.application.window.getByTestId(`image-edit-${name}`);
const key = (name: string) => running.application.window.keyboard.press(name);

/** Where something lies in the picture, in whole percent of its frame. */
async function placeOf(name: string) {
  const frame = await find('crop-overlay').boundingBox();
  const box = await find(name).boundingBox();
  // An element that isn't visible has no box. Inside `expect.poll` the throw only leads to another
  // try.
  if (!frame || !box) throw new Error(`${name} can't be seen`);
  return [
    (box.x - frame.x) / frame.width,
    (box.y - frame.y) / frame.height,
    box.width / frame.width,
    box.height / frame.height,
  ].map((part) => Math.round(100 * part));
}

async function sizeOfCopy() {
  const { imageDataUrl } = await askShell(running.application.window, 'read-clipboard');
  // Before the copy arrives there may be no picture, and undefined lets the poll ask again.
  if (!imageDataUrl) return undefined;
  const picture = Buffer.from(imageDataUrl.split(',')[1] ?? '', 'base64');
  const { width, height } = await sharp(picture).metadata();
  return [width, height];
}

async function drag(name: string, x: number, y: number) {
  const { mouse } = running.application.window;
  const box = await find(name).boundingBox();
  if (!box) throw new Error(`${name} can't be seen`);
  const start = [box.x + box.width / 2, box.y + box.height / 2] as const;
  await mouse.move(...start);
  await mouse.down();
  // The stop halfway gives the page a move on the way, not just a jump to the end.
  await mouse.move(start[0] + x / 2, start[1] + y / 2);
  await mouse.move(start[0] + x, start[1] + y);
  await mouse.up();
}

test('a picture is cropped and straightened, each step taken back and done again, and left', async () => {
  const { window } = running.application;
  const resultUrl = picturePath('lake', 1500, 1000);
  await pasteNodes(
    running,
    makeNode('lake', 'Image', { title: 'Lake', status: 'success', resultUrl }),
  );
  await window.getByTestId('canvas-node').click({ button: 'right' });
  await window.getByTestId('context-menu-item-edit').click();
  await expect.poll(() => placeOf('crop-selection')).toEqual([0, 0, 100, 100]);
  await expect.poll(() => find('title').inputValue()).toBe('Lake');
  expect(await findBarriers(window)).toEqual([]);

  await find('crop-chip-0').click();
  await find('aspect-1-1').click();
  // A centred square of 560 in 1500 by 1000: 560/1500 is 37% and 560/1000 is 56%, which leaves
  // 470/1500 or 31% on the left and 220/1000 or 22% above.
  await expect.poll(() => placeOf('crop-selection')).toEqual([31, 22, 37, 56]);
  await find('copy').click();
  await expect.poll(sizeOfCopy).toEqual([560, 560]);
  const { width = 0 } = (await find('crop-overlay').boundingBox()) ?? {};
  // A tenth of the overlay's width takes the left edge from 31 to 41 and must leave the size
  // alone.
  await drag('crop-selection', width / 10, 0);
  await expect.poll(() => placeOf('crop-selection')).toEqual([41, 22, 37, 56]);
  await drag('straighten', width / 10, 0);
  const angle = Number(await find('straighten').inputValue());
  expect(angle).toBeGreaterThan(5);

  // The whole drag of the crop is one step, and so is that of the slider.
  await key('Control+z');
  await expect.poll(() => find('straighten').inputValue()).toBe('0');
  await find('undo').click();
  await expect.poll(() => placeOf('crop-selection')).toEqual([31, 22, 37, 56]);
  // Button and keys are mixed here as they were for undo, so both have to work on the same
  // history.
  await find('redo').click();
  await key('Control+Shift+z');
  expect(Number(await find('straighten').inputValue())).toBe(angle);
  expect(await placeOf('crop-selection')).toEqual([41, 22, 37, 56]);

  await key('Escape');
  await find('cancel-confirmation').waitFor();
  // The second Escape closes only the question. The editor stays open, or the cancel button below
  // would be gone.
  await key('Escape');
  await find('cancel-confirmation').waitFor({ state: 'hidden' });
  await find('cancel').click();
  await find('cancel-discard').click();
  await find('modal').waitFor({ state: 'detached' });
  await expect.poll(() => window.getByTestId('canvas-node').count()).toBe(1);
}, 120_000);
