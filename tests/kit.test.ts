/*
 * Tries the sliders, colour controls, announcements and notices of the kit in a browser page that
 * all tests here share. show puts one component with its props on the page, the test uses pointer
 * or keys, and value reads back what the component has committed. The last two tests drive windows
 * and notices through functions of the page and stop its clock, so that time passes only when they
 * say so.
 */
import type { Locator } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { openPage } from './kit/browser.ts';
import { serveKitPage } from './kit/canvas-page.ts';
import { drag, spotOf } from './kit/pointer.ts';
import { pressAtOnce } from './kit/press-at-once.ts';
import { openEar } from './kit/spoken-words.ts';

const server = await serveKitPage();
const { page, close } = await openPage(server, {
  viewport: { width: 800, height: 800 },
  reducedMotion: 'reduce',
});
afterAll(close);
await page.goto(server.url);

/**
 * The call goes over as script text, since show exists only within the page. The props must
 * survive JSON: functions and undefined are dropped.
 */
const show = (name: string, value: unknown, props: object = {}) =>
  page.evaluate(`show(${JSON.stringify({ name, value, ...props })})`);
const value = async () => JSON.parse(await page.getByTestId('value').innerText());
const slider = (name: string) => page.getByRole('slider', { name, exact: true });
/** Takes the thumb by its middle. */
const dragThumb = async (control: Locator, by: number) => drag(page, await spotOf(control), by, 0);

test.each([1, 0.5])('a slider drawn at %d times its size follows the pointer', async (scale) => {
  // 380 pixels to move in.
  await show('Slider', 50, { label: 'Size', showValue: false, scale });
  // At full size 95 of 380 pixels are a quarter of the way, so 50 becomes 75. At half size 47.5 of
  // 190 pixels must give the same.
  await dragThumb(slider('Size'), 95 * scale);
  expect(await value()).toBe(75);
  await page.keyboard.press('ArrowRight');
  expect(await value()).toBe(76);
});

test('a number can be typed in place of the value', async () => {
  await show('Slider', 30, { label: 'Size' });
  const field = page.getByLabel('Edit slider value');
  // The rows build on each other. 250 is cut to 100, an empty field and Escape both leave that
  // 100, and Tab commits 19.6 rounded to 20.
  for (const { typed, key, expected } of [
    { typed: '250', key: 'Enter', expected: 100 },
    { typed: '', key: 'Enter', expected: 100 },
    { typed: '20', key: 'Escape', expected: 100 },
    { typed: '19.6', key: 'Tab', expected: 20 },
  ]) {
    await page.getByRole('button').click();
    await field.fill(typed);
    await field.press(key);
    expect(await value()).toBe(expected);
  }
});

test('the ends of a range keep apart, and only allowed values are chosen', async () => {
  await show('Slider', [20, 60], { label: 'Part', showValue: false });
  // The drag aims far beyond the other end. The minimum stops half a thumb before 60, at 57.4,
  // which leaves 57 as a whole number.
  await dragThumb(slider('Part minimum'), 300);
  // Half a thumb is 2.6 of 100.
  expect(await value()).toEqual([57, 60]);
  // The steps are given out of order on purpose: the arrow must go from 10 to the next larger
  // value, not to the next entry.
  await show('Slider', 10, { label: 'Size', steps: [50, 0, 10], showValue: false });
  await slider('Size').press('ArrowRight');
  expect(await value()).toBe(50);
  await dragThumb(slider('Size'), -200);
  expect(await value()).toBe(10);
});

test('a tall slider is dragged along its marks', async () => {
  await show('SliderComfortable', 0, { label: 'Size', max: 4 });
  await dragThumb(slider('Size'), 90);
  expect(await value()).toBe(3);
  await slider('Size').press('ArrowLeft');
  expect(await value()).toBe(2);
});

test('a hue outlasts the greys between', async () => {
  await show('ColorPicker', '#00ff00', { swatches: ['#000000', 'tomato'] });
  const area = page.getByRole('application', { name: 'Saturation and brightness' });
  // The press lands in the middle of the area, at half brightness, and the drag ends beyond its
  // left edge, at no saturation: 127.5 of 255 rounds to 80 in hex for each channel.
  await dragThumb(area, -300);
  expect(await value()).toBe('#808080');
  // A tenth of saturation lowers red and blue to 115, or 73 in hex, and leaves green at 80. The
  // tint is green again only because the hue was kept while the colour was grey.
  await area.press('Shift+ArrowRight');
  expect(await value()).toBe('#738073');
  await page.getByRole('button', { name: 'Select color #000000' }).click();
  await expect.poll(() => slider('Hue').inputValue()).toBe('120');
  await page.getByRole('button', { name: 'Select color tomato' }).click();
  expect(await value()).toBe('#ff6347');
  // Half of 255 rounds to 80 in hex, appended as a fourth pair. At 100 the pair is left out.
  await slider('Alpha').fill('50');
  expect(await value()).toBe('#ff634780');
  await slider('Alpha').fill('100');
  expect(await value()).toBe('#ff6347');
});

test('a colour is taken from the screen, unless that is given up', async () => {
  await show('ColorPicker', '#00ff00');
  const eyedropper = page.getByRole('button', { name: 'Pick color from screen' });
  await page.evaluate('EyeDropper = class { open = async () => { throw new Error("Escape"); } }');
  await eyedropper.click();
  expect(await value()).toBe('#00ff00');
  await page.evaluate('EyeDropper = class { open = async () => ({ sRGBHex: "#102030" }) }');
  await eyedropper.click();
  await expect.poll(value).toBe('#102030');
});

test('the popover follows its colour, and closes by Escape or a press beside it', async () => {
  await show('ColorPickerPopover', 'nonsense', { triggerAriaLabel: 'Own color' });
  const trigger = page.getByRole('button', { name: 'Own color' });
  await expect.poll(() => trigger.innerText()).toBe('nonsense');
  const hue = slider('Hue');
  for (const close of [
    () => page.keyboard.press('Escape'),
    () => page.mouse.click(5, 5),
    () => trigger.click(),
  ]) {
    await trigger.click();
    await hue.press('ArrowRight');
    await close();
    await hue.waitFor({ state: 'detached' });
  }
  // Each of the three openings moves the hue by one step. Three degrees from red give a green of
  // 3/60 of 255, about 13, or 0d.
  expect(await value()).toMatch(/^#ff0[0-9a-f]00$/);

  await trigger.focus();
  // Opens, closes and opens again without a pause. The popover has to end open, or the next press
  // finds no hue slider and times out.
  await pressAtOnce(page, 'Enter', 'Escape', 'Enter');
  await hue.press('ArrowRight');
});

// A wrapped 370 becomes 10 and 360 becomes 0, but a scrubbable field keeps 360 as its upper end.
// Without a min the text is committed as typed; with one it is read as a number, rounded to the
// decimals and given its percent sign. Text that is no number brings back the old 7.
test.each([
  { typed: '370', props: { min: 0, max: 360, wrap: true }, text: '10' },
  { typed: '360', props: { min: 0, max: 360, wrap: true }, text: '0' },
  { typed: '360', props: { min: 0, max: 360, wrap: true, scrubbable: true }, text: '360' },
  { typed: '-10', props: { min: 0, max: 360, wrap: true, scrubbable: true }, text: '350' },
  { typed: '45.25', props: { decimals: 1, hasPercent: true }, text: '45.25' },
  { typed: '45.25', props: { min: 0, decimals: 1, hasPercent: true }, text: '45.3%' },
  { typed: 'x', props: { min: 0, scrubbable: true }, text: '7' },
])('$typed is committed as $text with $props', async ({ typed, props, text }) => {
  await show('ColorInput', '7', { ariaLabel: 'Number', ...props });
  const field = page.getByLabel('Number');
  await field.focus();
  await field.fill(typed);
  await field.press('Enter');
  expect(await value()).toBe(text);
});

test('a number is dragged sideways, or pressed to be typed', async () => {
  await show('ColorInput', '50%', { ariaLabel: 'Number', scrubbable: true, hasPercent: true });
  const field = page.getByLabel('Number');
  await dragThumb(field, 20);
  expect(await value()).toBe('70%');
  const { x, y } = await spotOf(field);
  await page.mouse.click(x, y);
  await page.keyboard.type('12');
  await page.keyboard.press('ArrowUp');
  expect(await value()).toBe('13%');
});

test('news is told once, in the uppermost window, also when that opens or closes at this moment', async () => {
  const ear = await openEar(page);
  const run = (script: string) => page.evaluate(script);
  await page.clock.install();
  await run('showWindows()');
  // Each call expects exactly the words heard since the one before, so hear() without words proves
  // that nothing was repeated.
  const hear = async (...words: string[]) => {
    await page.clock.runFor(200);
    expect(await ear()).toEqual(words);
  };
  await hear();
  await run(`speak('Saved'); speak('A fox is ready')`);
  await hear('Saved', 'A fox is ready');

  // Whoever has heard it doesn't hear it again behind or in a window.
  await page.clock.runFor(1000);
  await run(`showWindows('Lower')`);
  await hear();
  await run(`speak('A boat is ready')`);
  await hear('A boat is ready');
  await page.clock.runFor(1000);
  await run(`showWindows('Lower', 'Upper')`);
  await hear();

  // Speaking and closing happen in one script, so the window that would tell the news is already
  // going when the words are due.
  await run(`speak('A lake is ready'); showWindows('Lower')`);
  await hear('A lake is ready');
  await page.clock.runFor(1000);
  await run(`speak('A hill is ready'); showWindows('Lower', 'Upper')`);
  await hear('A hill is ready');
  await page.clock.runFor(1000);
  await run(`showWindows(); speak('A tree is ready')`);
  await hear('A tree is ready');

  await page.clock.runFor(1000);
  await run(`showWindows('Lower', 'Upper'); showAlert('The disk is full')`);
  await hear('The disk is full');
  // The second click is outside of the window, and must not keep Escape from it.
  await page.getByTestId('alert-close').dblclick();
  await page.keyboard.press('Escape');
  await page.clock.runFor(1000);
  await page.getByTestId('alert').waitFor({ state: 'detached' });
  await page.getByRole('dialog', { name: 'Upper' }).waitFor({ state: 'detached' });
  await run('showWindows()');
});

test('a notice that nobody can have read stays beside the next one, until it is taken back', async () => {
  const run = (script: string) => page.evaluate(script);
  const told = () => page.getByTestId('alert').getByRole('paragraph').allInnerTexts();
  await page.clock.install();
  await run(`showWindows(); takeBack = showNote('A fox waits'); showNote('A boat is ready')`);
  // The same notice a second time adds no line, as the list below shows.
  await run(`showNote('A boat is ready')`);
  expect(await told()).toEqual(['A fox waits', 'A boat is ready']);
  await run('takeBack()');
  expect(await told()).toEqual(['A boat is ready']);
  await page.clock.runFor(1000);
  await run(`showAlert('The disk is full')`);
  expect(await told()).toEqual(['The disk is full']);
  // All five come at the same moment of the stopped clock, and only the latest three stay.
  await run(`for (const file of 'ABCDE') showAlert(file + ' has failed')`);
  expect(await told()).toEqual(['C has failed', 'D has failed', 'E has failed']);
});
