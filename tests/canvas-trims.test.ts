/*
 * Checks how sounds and clips are cut on the canvas: the range is set by keys, numbers or pointer,
 * played, and kept or dropped. The page is shared and not reset between tests; a test that depends
 * on the view opens it anew, while the first uses the one given here. Values on the screen are
 * read from the sliders, and what is really stored is read with `node`. The samples for one test
 * are recorded on the spot in a temporary folder.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { film, record } from '../server/testing/media-samples.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { findBarriers } from './kit/axe.ts';
import { glimpse } from './kit/glimpse.ts';
import { openCanvas } from './kit/open-canvas.ts';

const { page, open, card, node, patch } = await openCanvas('canvas=trims&view=-380,-1150,1', {
  viewport: { width: 1440, height: 900 },
});

const sound = () => card('whole-sound');
/**
 * The handles are sliders, and `aria-valuenow` has the value as text. It is turned into a number
 * of seconds.
 */
const secondsOf = async (part: string) =>
  Number(await sound().getByTestId(`trim-${part}`).getAttribute('aria-valuenow'));

test('a range is set and heard by keys alone, and Escape leaves it as it was', async () => {
  await sound().getByText('Not trimmed yet').waitFor();
  await sound().getByTestId('trim-edit').press('Enter');
  // Polled, as the end is known only once the editor has the length of the sound, which is 6
  // seconds.
  await expect.poll(() => secondsOf('end')).toBe(6);
  const length = sound().getByTestId('trim-duration');
  await length.dblclick();
  await page.keyboard.type('9');
  await page.keyboard.press('Escape');
  await expect.poll(() => length.inputValue()).toBe('6.00');
  await length.fill('0.5');
  await page.keyboard.press('Enter');
  await sound().locator('[data-testid="trim-end"]:focus').waitFor();
  // The range is half a second long by now, from 0 to 0.5. End moves it as a whole to the end of
  // the sound, 5.5 to 6, and Shift with the arrow takes it back by one second, 4.5 to 5.
  await sound().getByTestId('trim-range').press('End');
  expect([await secondsOf('start'), await secondsOf('end')]).toEqual([5.5, 6]);
  await page.keyboard.press('Shift+ArrowLeft');
  expect([await secondsOf('start'), await secondsOf('end')]).toEqual([4.5, 5]);
  expect(await findBarriers(page)).toEqual([]);

  // The watch begins before the key is pressed, because half a second of sound is soon over and
  // the Stop button with it.
  const isPlaying = glimpse(page, '[data-node-id="whole-sound"] [aria-label="Stop"]');
  await page.keyboard.press('Space');
  await isPlaying;
  await sound().getByLabel('Play', { exact: true }).waitFor();
  const heard = await sound()
    .locator('audio')
    .evaluate((audio: { currentTime?: number }) => audio.currentTime);
  // After playing, the sound stands at the start of the range again, neither at 5, where it
  // stopped, nor at 0.
  expect(heard).toBe(4.5);

  await sound().getByTestId('trim-range').press('Escape');
  await sound().getByTestId('audio-trim-editor').waitFor({ state: 'detached' });
  // Escape drops the range of 4.5 to 5: the whole sound is still what is stored.
  expect(await node('whole-sound')).toMatchObject({ trimStart: 0, trimEnd: 6 });
});

test('a clip that is not cut yet shows a picture of its source, however many clips there are', async () => {
  await open('canvas=trims&view=-380,100,1');
  const clip = card('whole').getByTestId('node-clip');
  // The picture may be an element with the role of an image or a plain `img`. `first` is needed
  // because more than one can match.
  await clip.getByRole('img').or(clip.locator('img')).first().waitFor();
});

test('a cut clip that has played under the pointer stands at its beginning again', async () => {
  // Motion is allowed for this test alone. The last line reduces it again, as the page is shared.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await open('canvas=trims&view=-380,-400,1');
  await card('part').getByTestId('node-clip').hover();
  const clip = card('part').locator('video');
  const second = () => clip.evaluate((video: { currentTime?: number }) => video.currentTime);
  // The clip must really have played, or standing at 0 afterwards would prove nothing.
  await expect.poll(second).toBeGreaterThan(0.2);
  await page.mouse.move(0, 0);
  await expect.poll(second).toBe(0);
  await page.emulateMedia({ reducedMotion: 'reduce' });
});

test('on a small upright clip, the button leaves the words beside it readable', async () => {
  await open('canvas=trims&view=-100,100,0.5');
  await patch('whole', { parentIds: ['tower'] });
  const button = (await card('whole').getByTestId('trim-edit').boundingBox())!;
  const words = (await card('whole').getByText('Not trimmed yet').boundingBox())!;
  // The words begin at or below the lower edge of the button, so the two can't overlap.
  expect(words.y).toBeGreaterThanOrEqual(button.y + button.height);
});

test('the part of a clip is chosen on pictures of it', async () => {
  await open('canvas=trims&view=-380,100,1');
  const clip = card('whole');
  await clip.getByTestId('trim-edit').dblclick();
  const frames = clip.getByTestId('trim-strip').locator('img');
  await expect.poll(() => frames.count()).toBe(9);
  const pictures = await frames.evaluateAll((all: { src?: string }[]) => all.map(({ src }) => src));
  // Nine different sources: the strip doesn't repeat one picture of the clip.
  expect(new Set(pictures).size).toBe(9);
  expect(await findBarriers(page)).toEqual([]);
});

test('zoomed out, nothing lies on the ends of a range', async () => {
  await open('canvas=trims&view=200,-250,0.4');
  await card('whole-sound').getByTestId('trim-edit').click();
  // It waits until the pointer reaches them.
  for (const end of ['trim-start', 'trim-end'])
    await card('whole-sound').getByTestId(end).hover({ timeout: 10_000 });
});

test('a recording that doesn’t say how long it is can be cut and edited as well', async () => {
  const folder = temporaryFolder('recorded');
  record(...film('teal', 3), join(folder, 'whole.webm'));
  // Without its length, as a browser writes it.
  record('-i', join(folder, 'whole.webm'), '-c', 'copy', '-live', '1', join(folder, 'take.webm'));
  const take = readFileSync(join(folder, 'take.webm'), 'base64');
  // The recording goes into the page as a data address within the script. Base64 has no quotes or
  // backslashes that could end the string early.
  const measures = page.evaluate(
    `loadVideoFrames().then(({ measureSource }) => measureSource('data:video/webm;base64,${take}'))`,
  );
  // With 0 digits, `closeTo` accepts less than half a second of difference from 3.
  expect(await measures).toEqual({ seconds: expect.closeTo(3, 0), width: 64, height: 64 });
});

test('whoever looks at a range cuts nothing, and a press elsewhere takes the one that was set', async () => {
  await open('canvas=trims&view=-380,-1150,1');
  // An end with this many digits shows whether merely opening the editor rounds and stores it.
  const range = { trimStart: 0, trimEnd: 5.98765432 };
  await patch('whole-sound', range);
  const elsewhere = page.getByTestId('audio-transcription-toggle').first();

  await sound().getByTestId('trim-edit').click();
  await expect.poll(() => secondsOf('end')).toBe(range.trimEnd);
  await elsewhere.click();
  expect(await node('whole-sound')).toMatchObject({ ...range, status: 'idle' });
  await sound().getByTitle('Rain', { exact: true }).click();
  await sound().getByTestId('trim-start').press('ArrowRight');
  await sound().getByTestId('trim-duration').fill('2');
  await elsewhere.click();
  // The arrow moved the start from 0 to 0.1, and a length of 2 puts the end at 2.1. The length was
  // filled in without Enter, so the press elsewhere has to take it over.
  expect(await node('whole-sound')).toMatchObject({ trimStart: 0.1, trimEnd: 2.1 });
});
