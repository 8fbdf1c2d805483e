/*
 * Drives the image editor's adjustments and looks with mouse and keys, checking what counts as one
 * undo step and what the preview shows. Every test opens a picture of one colour in the same page,
 * so a single pixel from the middle tells whether an effect is visible, while the values come from
 * the labels of the controls. Keys and buttons pressed in one test have to be released there,
 * since the page lives on.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import { openEditorPage } from './kit/editor-page.ts';
import { spotOf } from './kit/pointer.ts';

const { page, close } = await openEditorPage({ reducedMotion: 'reduce' });
afterAll(close);

const control = (name: string) => page.getByTestId(`image-edit-${name}`);
const slider = () => page.getByRole('slider', { name: /intensity$/ });
const labelOf = (name: string) => control(name).getAttribute('aria-label');
const dial = (id: string) => labelOf(`adjustment-${id}`);

beforeEach(async () => {
  // #c08040 is 192, 128, 64 in decimal, the colour the tests compare with. The void keeps the
  // script from handing back, and waiting for, what openEditor returns.
  await page.evaluate(`{
    const canvas = Object.assign(document.createElement('canvas'), { width: 300, height: 200 });
    const context = canvas.getContext('2d');
    context.fillStyle = '#c08040';
    context.fillRect(0, 0, canvas.width, canvas.height);
    void openEditor(canvas.toDataURL());
  }`);
  await control('tool-adjustments').click();
  await expect.poll(middleOfPicture).toEqual([192, 128, 64]);
});

/** As the window shows it. */
const middleOfPicture = () =>
  page.evaluate(`{
    const shown = document.querySelector('[data-testid="image-edit-preview"]');
    const context = new OffscreenCanvas(1, 1).getContext('2d');
    context.drawImage(shown, -shown.width / 2, -shown.height / 2);
    [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)];
  }`);

/** Presses in the middle of the slider and moves over the ticks, as a hand does. */
async function dragSlider(by: number) {
  // Returns with the button still down: the caller decides where it is released, or what happens
  // in between.
  const { x, y } = await spotOf(slider());
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + by, y, { steps: 12 });
}

test('a drag of the slider is one step to undo, wherever it ends', async () => {
  await dragSlider(90);
  expect(await dial('exposure')).toBe('Exposure, 50');
  // The way here may still change the value, so what the drag reaches is read and not written
  // down.
  await page.mouse.move(5, 5);
  await page.mouse.up();
  const dragged = await dial('exposure');
  await control('adjustment-contrast').click();
  // 45 pixels to the left make -25, at the same 1.8 pixels per unit as 90 for 50.
  await dragSlider(-45);
  await page.mouse.up();
  expect(await dial('contrast')).toBe('Contrast, -25');

  await control('undo').click();
  expect(await dial('contrast')).toBe('Contrast, 0');
  expect(await dial('exposure')).toBe(dragged);
  await control('undo').click();
  expect(await dial('exposure')).toBe('Exposure, 0');
});

test('a drag that is undone while it lasts goes on as a step of its own', async () => {
  await dragSlider(90);
  // The button is still down, so the moves that follow belong to the same press but to a new undo
  // step.
  await page.keyboard.press('Control+z');
  expect(await dial('exposure')).toBe('Exposure, 0');
  await page.mouse.move(0, 400, { steps: 5 });
  expect(await dial('exposure')).toBe('Exposure, -100');
  await page.mouse.up();
  await control('undo').click();
  expect(await dial('exposure')).toBe('Exposure, 0');
});

test('everything can be set by keys, and a held key is one step', async () => {
  await control('adjustment-exposure').focus();
  // Eight letters make eight presses; the words in these loops serve as counts.
  for (const _ of 'contrast') await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  await expect.poll(() => control('effect-name').innerText()).toBe('Saturation');
  for (const _ of ['reset', 'compare', 'slider']) await page.keyboard.press('Tab');
  // Four downs with no release between are what a held key sends; at 5 each they reach 20, and one
  // undo takes them back together.
  for (const _ of 'held') await page.keyboard.down('ArrowRight');
  await page.keyboard.up('ArrowRight');
  expect(await dial('saturation')).toBe('Saturation, 20');
  await page.keyboard.press('Home');
  await expect.poll(() => slider().getAttribute('aria-valuetext')).toBe('-100');
  await page.keyboard.press('Control+z');
  expect(await dial('saturation')).toBe('Saturation, 20');
  await page.keyboard.press('Control+z');
  expect(await dial('saturation')).toBe('Saturation, 0');
});

test('the picture is compared as long as the control is held, by hand or by key', async () => {
  await slider().fill('100');
  const isAdjusted = () => expect.poll(middleOfPicture).not.toEqual([192, 128, 64]);
  const isAsBefore = () => expect.poll(middleOfPicture).toEqual([192, 128, 64]);
  await isAdjusted();
  await control('effect-preview').hover();
  await page.mouse.down();
  await isAsBefore();
  // The button is released away from the control, which must end the comparison all the same.
  await page.mouse.move(5, 5);
  await page.mouse.up();
  await isAdjusted();

  await page.keyboard.down('Space');
  await isAsBefore();
  // The tool is left while the key is down.
  await control('tool-crop').dispatchEvent('click');
  await isAdjusted();
  // Released before the next test, which shares the page and its keyboard.
  await page.keyboard.up('Space');
});

test('each look keeps how strong it is, and is taken off at once', async () => {
  await control('effect-mode').click();
  await control('filter-mono').click();
  await slider().fill('40');
  await control('filter-noir').click();
  // Noir starts at its own 100 although mono was set to 40.
  await expect.poll(() => slider().inputValue()).toBe('100');
  await control('filter-mono').click();
  expect(await labelOf('filter-mono')).toBe('Mono filter, 40%');
  await control('effect-reset').click();
  expect(await labelOf('filter-mono')).toBe('Mono filter, 100%');

  await control('effect-trash').click();
  await expect.poll(middleOfPicture).toEqual([192, 128, 64]);
  await expect.poll(() => control('adjustment-controls').getAttribute('data-mode')).toBe('adjust');

  // A press too many asks the same again, and not whether to discard everything.
  await control('effect-trash').focus();
  // Presses after the first leave the question about the effects open, and one Escape closes it.
  for (let presses = 0; presses < 3; presses += 1) await page.keyboard.press('Enter');
  await control('reset-effects-confirmation').waitFor();
  await page.keyboard.press('Escape');
  await control('effect-mode').click();
  await expect.poll(() => control('filter-original').getAttribute('aria-pressed')).toBe('true');
});
