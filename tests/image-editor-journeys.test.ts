/*
 * Takes pictures through the whole image editor with mouse and keys and judges the result by the
 * boxes on screen and by the files in the library, which sharp opens. The usual path is openLake,
 * which pastes a card and opens the editor, then some tools, then save, which returns when the
 * editor is gone, then pictures, which lists the newest first. A new canvas precedes each test,
 * while the application and its library are shared; tests therefore look at the newest files or
 * compare counts with those before the edit.
 */
import { join } from 'node:path';
import sharp, { type Sharp } from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import { picturePath } from './fixtures/pictures.ts';
import { signUp } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { findBarriers } from './kit/axe.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { drag, spotOf } from './kit/pointer.ts';
import { pressAtOnce } from './kit/press-at-once.ts';
import { runApplication } from './kit/run-application.ts';
import { openEar } from './kit/spoken-words.ts';

const running = runApplication({ isShared: true, isSignedIn: true });
beforeEach(() => openNewCanvas(running.application.window));

const find = (name: string) => running.application.window.getByTestId(`image-edit-${name}`);
const cards = () => running.application.window.getByTestId('canvas-node');
const key = (name: string) => running.application.window.keyboard.press(name);

async function openLake(width = 1500, height = 1000) {
  const resultUrl = picturePath('lake', width, height);
  // The edited picture keeps it, however long it is.
  const prompt = '湖'.repeat(3000);
  const lake = makeNode('lake', 'Image', { title: 'Lake', prompt, status: 'success', resultUrl });
  await pasteNodes(running, lake);
  await edit();
}

async function edit() {
  await cards().first().click({ button: 'right' });
  await running.application.window.getByTestId('context-menu-item-edit').click();
  await find('crop-selection').waitFor();
}

/**
 * Accept puts the result on a card beside the old one, save-overwrite into the old card; the
 * second sits in a menu that has to be opened first.
 */
async function save(way: 'accept' | 'save-overwrite') {
  if (way === 'save-overwrite') await find('save-options').click();
  await find(way).click();
  await find('modal').waitFor({ state: 'detached' });
}

/** The pictures of the library, the newest first. */
async function pictures() {
  const page = await askShell(running.application.window, 'list-media-history', { type: 'images' });
  const list = Array.isArray(page) ? page : page.assets;
  return list.map(({ filename }) => sharp(join(running.profile.libraryDir, 'images', filename)));
}

/**
 * Accept can be pressed again once a tool's result has arrived, which makes it the sign that the
 * work is over.
 */
const isDone = () => find('accept').isEnabled();

/** Where something lies in the picture, in whole percent of its frame. */
async function placeOf(name: string) {
  // Percentages make the result independent of the window's size. The order is left, top, width,
  // height, and rounding hides fractions of a pixel.
  const frame = await find('crop-overlay').boundingBox();
  const box = await find(name).boundingBox();
  if (!frame || !box) throw new Error(`${name} can't be seen`);
  return [
    (box.x - frame.x) / frame.width,
    (box.y - frame.y) / frame.height,
    box.width / frame.width,
    box.height / frame.height,
  ].map((part) => Math.round(100 * part));
}

async function sizeOfCopy() {
  // Without a picture on the clipboard the answer is undefined, so a poll goes on. Otherwise the
  // part of the data URL after the comma is decoded.
  const { imageDataUrl } = await askShell(running.application.window, 'read-clipboard');
  if (!imageDataUrl) return undefined;
  const picture = Buffer.from(imageDataUrl.split(',')[1] ?? '', 'base64');
  const { width, height } = await sharp(picture).metadata();
  return [width, height];
}

const dragBy = async (name: string, dx: number, dy: number) =>
  drag(running.application.window, await spotOf(find(name)), dx, dy);

test('a picture is cropped and straightened, each step taken back and done again, and left', async () => {
  const { window } = running.application;
  const resultUrl = picturePath('lake', 1500, 1000);
  await pasteNodes(
    running,
    makeNode('lake', 'Image', { title: 'Lake', status: 'success', resultUrl }),
  );
  await window.getByTestId('canvas-node').click({ button: 'right' });
  await window.getByTestId('context-menu-item-edit').focus();
  // The editor isn't there yet, and doesn't come any more.
  await pressAtOnce(window, 'Enter', 'Escape');
  // Opens the editor again, now without Escape, to show that the withdrawn request doesn't get in
  // the way.
  await window.getByTestId('canvas-node').click({ button: 'right' });
  await window.getByTestId('context-menu-item-edit').click();
  await expect.poll(() => placeOf('crop-selection')).toEqual([0, 0, 100, 100]);
  await expect.poll(() => find('title').inputValue()).toBe('Lake');
  expect(await findBarriers(window)).toEqual([]);

  await find('crop-chip-0').click();
  await find('aspect-1-1').click();
  // The square measures 560 of 1500 by 1000 pixels: 37 percent wide, 56 high, with 470 left over
  // on either side and 220 above and below, hence 31 and 22.
  await expect.poll(() => placeOf('crop-selection')).toEqual([31, 22, 37, 56]);
  await find('copy').click();
  await expect.poll(sizeOfCopy).toEqual([560, 560]);
  const { width = 0 } = (await find('crop-overlay').boundingBox()) ?? {};
  await dragBy('crop-selection', width / 10, 0);
  await expect.poll(() => placeOf('crop-selection')).toEqual([41, 22, 37, 56]);
  await dragBy('straighten', width / 10, 0);
  // The angle depends on the slider's width on screen, so it is read here and compared after the
  // steps.
  const angle = Number(await find('straighten').inputValue());
  expect(angle).toBeGreaterThan(5);

  // The whole drag of the crop is one step, and so is that of the slider.
  await key('Control+z');
  await expect.poll(() => find('straighten').inputValue()).toBe('0');
  await find('undo').click();
  await expect.poll(() => placeOf('crop-selection')).toEqual([31, 22, 37, 56]);
  await find('redo').click();
  // The button has brought the moved crop back; these keys redo the angle, undo it and redo it in
  // the other way, so both changes stand at the end.
  for (const name of ['Control+Shift+z', 'Control+z', 'Control+y']) await key(name);
  expect(Number(await find('straighten').inputValue())).toBe(angle);
  expect(await placeOf('crop-selection')).toEqual([41, 22, 37, 56]);

  await key('Escape');
  await find('cancel-confirmation').waitFor();
  await key('Escape');
  await find('cancel-confirmation').waitFor({ state: 'hidden' });
  await find('cancel').focus();
  const { keyboard } = running.application.window;
  // A key that is held down repeats, and must not answer the question that it has asked.
  for (let i = 0; i < 4; i += 1) await keyboard.down('Enter');
  await keyboard.up('Enter');
  await find('cancel-discard').click();
  await find('modal').waitFor({ state: 'detached' });
  await expect.poll(() => window.getByTestId('canvas-node').count()).toBe(1);
});

test('a photograph keeps its size, and is offered no enlargement that would make it smaller', async () => {
  await openLake(6240, 4160);
  await find('tool-upscale').click();
  await find('upscale-controls').getByText('large already').waitFor();
  expect(await find('apply-upscale').isEnabled()).toBe(false);
  await find('tool-outpaint').click();
  const note = () => find('outpaint-native-layout-note').innerText();
  // The shape proposed first differs from the picture's. 3:2 is the picture's own, as 6240 / 4160
  // is 1.5, so nothing has to shrink.
  await expect.poll(note).toContain('shrinks from 6240 to 3500 pixels');
  await find('outpaint-aspect-toggle').click();
  await find('outpaint-aspect-3-2').click();
  await expect.poll(note).not.toContain('shrinks');
  await find('tool-crop').click();
  await find('flip-horizontal').click();
  await save('accept');
  const [flipped] = await pictures();
  expect(await flipped!.metadata()).toMatchObject({ width: 6240, height: 4160 });
  expect(await running.application.window.getByTestId('alert').count()).toBe(0);
});

test('a panorama is saved as long as a graphics processor can draw it, and the window tells what it has lost', async () => {
  await openLake(12_000, 1000);
  await find('straighten').fill('2');
  await find('tool-adjustments').click();
  await find('effect-slider').press('ArrowRight');
  await save('accept');
  const { window } = running.application;
  await window.getByText('Saved with 8192 instead of 12000 pixels.').first().waitFor();
  const [panorama] = await pictures();
  // Both sides shrink by 8192 / 12000, so 1000 becomes 682.7 and is rounded to 683.
  expect(await panorama!.metadata()).toMatchObject({ width: 8192, height: 683 });
});

test('a picture is straightened, cropped, warmed up and named, over the old one and beside it', async () => {
  await openLake();
  await find('straighten').focus();
  for (let step = 0; step < 20; step++) await key('ArrowRight');
  await find('crop-chip-0').click();
  await find('aspect-4-5').click();
  await find('tool-adjustments').click();
  await find('adjustment-warmth').click();
  const slider = running.application.window.getByRole('slider', { name: /intensity$/ });
  await slider.focus();
  await key('End');
  await find('title').fill('Evening');

  const { window } = running.application;
  // Breaks off one download of the picture file, so the first attempt to save fails and the next
  // one succeeds.
  await window.route('**/images/file?*', (route) => route.abort(), { times: 1 });
  await find('accept').click();
  await find('error').getByText('The file did not arrive. Try again.').waitFor();
  // Nothing of the edit is lost.
  await save('save-overwrite');
  await expect.poll(() => cards().count()).toBe(1);
  await cards().getByText('Evening').waitFor();

  await edit();
  await save('accept');
  await expect.poll(() => cards().count()).toBe(2);
  // Saved last, the picture beside comes first, followed by the one that replaced the old.
  const [beside, over] = await pictures();
  for (const picture of [beside, over]) {
    const { width = 0, height = 1 } = await picture!.metadata();
    // Exact equality needs whole pixels in the ratio 4 to 5, such as 800 by 1000, and the second
    // edit mustn't disturb it.
    expect(width / height).toBe(4 / 5);
  }
  const lake = sharp(join(running.profile.libraryDir, 'images/lake-1500x1000.png'));
  // Red less blue, each averaged over the picture: the greater the difference, the warmer it
  // looks.
  const warmth = async (picture: Sharp) => {
    const { channels } = await picture.stats();
    return channels[0]!.mean - channels[2]!.mean;
  };
  expect(await warmth(over!)).toBeGreaterThan((await warmth(lake)) + 10);
});

test('the same is done by keys alone, which go on from what can be pressed no more', async () => {
  const { window } = running.application;
  const focused = () => window.evaluate<string>('document.activeElement.dataset.testid ?? ""');
  const reach = async (name: string) => {
    // Presses nothing when the focus is there already. Sixty steps are the limit, so a control out
    // of reach fails by name rather than by timeout.
    for (let step = 0; (await focused()) !== `image-edit-${name}`; step++) {
      if (step === 60) throw new Error(`The Tab key never comes to ${name}`);
      await key('Tab');
    }
  };
  const use = async (name: string, ...keys: string[]) => {
    await reach(name);
    for (const one of keys) await key(one);
  };
  await openLake();
  await use('straighten', ...Array(20).fill('ArrowRight'));
  // Enter opens the shapes, four steps to the right lead to 4:5, and the next Enter takes it; the
  // saved file shows that shape below.
  await use('crop-chip-0', 'Enter', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'ArrowRight');
  await key('Enter');
  // The menu gives the focus back to the chip that opened it, or Tab would start again from
  // elsewhere.
  expect(await focused()).toBe('image-edit-crop-chip-0');
  const ear = await openEar(window);
  const hear = (words: string) => expect.poll(ear).toContain(words);
  await use('add-crop', 'Enter');
  await hear('Crop 2 is added and selected');
  // With a single crop left, the focus mustn't fall out of the row: one Tab leads to the remaining
  // chip.
  await use('delete-crop', 'Enter', 'Tab');
  await hear('Crop 2 is deleted, crop 1 of 1 is selected');
  expect(await focused()).toBe('image-edit-crop-chip-0');

  await use('tool-adjustments', 'Enter');
  await use('adjustment-exposure', ...Array(9).fill('ArrowRight'), 'Enter');
  await use('effect-slider', 'End');
  await use('tool-doodle', 'Enter');
  await use('doodle-accessory-text', 'Enter');
  await use('drawing-canvas', 'Enter');
  await hear('Enter keeps the text, Shift+Enter begins a new line, Escape drops it');
  await window.keyboard.type('Evening');
  await key('Enter');
  await find('doodle-text').waitFor();
  await reach('title');
  await window.keyboard.type('Dusk');
  await use('save-options', 'Enter');
  await expect.poll(focused).toBe('image-edit-save-new-node');
  // The menu starts at the new card, and the next entry overwrites, which is why one card remains.
  await key('ArrowDown');
  await key('Enter');
  await find('modal').waitFor({ state: 'detached' });
  await expect.poll(() => cards().count()).toBe(1);
  await cards().getByText('Dusk').waitFor();
  const { width = 0, height = 1 } = await (await pictures())[0]!.metadata();
  expect(width / height).toBe(4 / 5);

  // Opens the context menu of the focused card, which works because the closed editor has returned
  // the focus to it.
  await key('Shift+F10');
  await key('Enter');
  await find('crop-selection').waitFor();
  // Each crop becomes a card of its own: two beside the existing one make three.
  await use('add-crop', 'Enter');
  await use('accept', 'Enter');
  await hear('2 nodes selected');
  await expect.poll(focused).toBe('canvas-node');
  expect(await cards().count()).toBe(3);
});

test('an extended picture is edited on, and each step can be taken back', async () => {
  await openLake();
  const before = (await pictures()).length;
  await find('tool-outpaint').click();
  await find('outpaint-source').waitFor();
  await find('apply-outpaint').press('Enter');
  await expect.poll(async () => (await pictures()).length).toBe(before + 1);
  await expect.poll(isDone).toBe(true);
  const focused = () =>
    running.application.window.evaluate('document.activeElement.dataset.testid');
  await expect.poll(focused).toBe('image-edit-apply-outpaint');
  // The picture has the chosen shape now, so the same press would pay for nothing.
  await find('outpaint-source').waitFor();
  expect(await find('apply-outpaint').isEnabled()).toBe(false);
  await find('tool-crop').click();
  await find('rotate-right').click();
  const shape = async () => {
    const box = await find('crop-overlay').boundingBox();
    return box && Number((box.width / box.height).toFixed(2));
  };
  // The extended picture is 16:9, or 1.78, and turned it is 0.56. The first undo takes back the
  // turn, the second the extension to the lake's 1.5, and two redos restore both.
  await expect.poll(shape).toBe(0.56);
  await find('undo').click();
  await expect.poll(shape).toBe(1.78);
  await find('undo').click();
  await expect.poll(shape).toBe(1.5);
  await find('redo').click();
  await find('redo').click();
  await expect.poll(shape).toBe(0.56);
  // A new canvas has to wait, or the picture would come back to nowhere.
  await key('Control+n');
  await save('accept');
  await expect.poll(() => cards().count()).toBe(2);
  const [{ width = 0, height = 1 } = {}] = await Promise.all(
    (await pictures()).map((picture) => picture.metadata()),
  );
  expect(width / height).toBeCloseTo(9 / 16, 2);
});

test('what is left around a cut-out person is erased as finely as it is seen', async () => {
  const { window } = running.application;
  await openLake();
  // Measured before zooming, because the expected width of the stroke is worked out from the frame
  // at its first size.
  const { width: shownWidth = 1 } = (await find('crop-overlay').boundingBox()) ?? {};
  const before = (await pictures()).length;
  await find('tool-remove-background').click();
  await find('apply-remove-background').click();
  await expect.poll(async () => (await pictures()).length).toBe(before + 1);
  await expect.poll(isDone).toBe(true);
  await find('pixel-eraser-toggle').click();
  await find('pixel-eraser-size').focus();
  await key('End');
  await find('canvas').focus();
  for (let step = 0; step < 20; step++) await key('+');
  await find('zoom-readout').getByText('3.0x').waitFor();
  const { x, y } = await spotOf(find('canvas'));
  await drag(window, { x: x - 150, y }, 300, 0);
  await save('accept');

  const [picture] = await pictures();
  const { data, info } = await picture!.raw().toBuffer({ resolveWithObject: true });
  // Reads the fourth channel down the central column. In row 1 of a picture 1500 wide with four
  // channels that is byte (1500 + 750) * 4 + 3 = 9003.
  const alpha = Array.from(
    { length: info.height },
    (_, row) => data[(row * info.width + info.width / 2) * info.channels + 3]!,
  );
  // The rows near the top and bottom may be transparent without any erasing, so the middle half
  // alone is counted.
  const inside = alpha.slice(info.height / 4, (info.height * 3) / 4);
  const erased = inside.filter((value) => value < 128).length;
  // Twenty pixels of the window, where three show what one showed at first.
  const expected = (20 / 3) * (info.width / shownWidth);
  // With the frame 1000 pixels wide for 1500 of the picture, 20 / 3 * 1.5 gives 10 rows; 1.5 rows
  // either way are allowed for soft edges.
  expect(Math.abs(erased - expected)).toBeLessThanOrEqual(1.5);
});

test('an edit outlasts a session that ends meanwhile, for the person who began it', async () => {
  const { window } = running.application;
  await openLake();
  // The lake is wider than high, so a frame higher than wide means the turn is in force.
  const turned = async () => {
    const box = await find('crop-overlay').boundingBox();
    return box && box.height > box.width;
  };
  await find('rotate-right').click();
  await expect.poll(turned).toBe(true);
  await find('title').fill('Evening');
  const endSession = async () => {
    await find('tool-upscale').click();
    await expect.poll(() => find('apply-upscale').isEnabled()).toBe(true);
    // Found while the session still lasts, so that nothing but the press itself follows its end.
    const button = await find('apply-upscale').elementHandle();
    await fetch(`${running.profile.cloud.url}/sandbox/account`, {
      method: 'POST',
      body: JSON.stringify({ email: 'ada@example.com', endSessions: true }),
    });
    // At once: any other request would end the session as well, and a click waits for its turn.
    await button!.evaluate((element) => element.click());
  };
  await endSession();
  await window.getByLabel('Email').fill('ada@example.com');
  await window.getByLabel('Password').fill('lovelace');
  await window.getByRole('button', { name: 'Log in' }).click();
  await find('error').getByText('Your session has expired.').waitFor();
  await expect.poll(() => find('title').inputValue()).toBe('Evening');
  // The turn is measured on the frame of the crop tool, and the failed enlargement had another
  // tool open.
  await find('tool-crop').click();
  await expect.poll(turned).toBe(true);

  // Another person takes over this time: the open edit and the cards of the first must be gone.
  await endSession();
  await signUp(window, 'bob@example.com');
  await find('modal').waitFor({ state: 'detached' });
  await expect.poll(() => cards().count()).toBe(0);
});
