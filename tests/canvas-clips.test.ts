/*
 * Drives one shared browser page through the clips canvas and checks when videos and sounds play,
 * stop, load and give up their players. The page is opened once, before the first test, so the
 * tests run on the same cards, and what one of them patches, toggles or emulates stays for the
 * next unless it is put back. Before each test the pointer and the selection return to rest,
 * because both can keep a clip or a sound going. A state that comes after a delay is polled, while
 * a plain expect reads a state that must hold at that very moment.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { film, record, tone } from '../server/testing/media-samples.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { glimpse } from './kit/glimpse.ts';
import { openCanvas } from './kit/open-canvas.ts';

/**
 * Motion is allowed explicitly, since clips play under the pointer only then. The test about less
 * motion changes this for the whole page and has to change it back.
 */
const { page, reset, card, isPaused, node, select, patch, view, setView } = await openCanvas(
  'canvas=clips&view=20,40,0.55',
  { viewport: { width: 1440, height: 900 }, reducedMotion: 'no-preference' },
);
// Awaited outside any test, so that the first one finds a card that has drawn its clip already.
await card('done').getByTestId('node-clip').waitFor();

// A pointer left on a card would keep its clip playing, and a selected card keeps its player open.
// Either would spoil the next test, beginning with the count of zero videos.
beforeEach(async () => {
  await page.mouse.move(0, 0);
  await select();
});

test('a clip plays while the pointer rests on it, and is a still picture otherwise', async () => {
  await expect.poll(() => page.locator('video').count()).toBe(0);
  // It is there for half a second only.
  const ring = glimpse(page, '.media-hover-cursor');
  // The watch for the ring begins before the hover and is awaited after it: started later, it
  // could miss a ring that is gone again so soon.
  await card('done').getByTestId('node-clip').hover();
  await ring;
  await expect.poll(() => isPaused('done')).toBe(false);
  await expect.poll(() => page.locator('.media-hover-cursor').count()).toBe(0);
  await page.mouse.move(0, 0);
  await expect.poll(() => isPaused('done')).toBe(true);
});

test('for those who want less motion, clips wait until they are started', async () => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await card('square').getByTestId('node-clip').hover();
  await select('from-clip');
  const input = card('from-clip').locator('video');
  // 4 is HAVE_ENOUGH_DATA. A clip that could play and still stands is waiting to be started,
  // whereas one that is paused for lack of data would prove nothing.
  const isReady = () => input.evaluate((clip: { readyState?: number }) => clip.readyState === 4);
  await expect.poll(isReady).toBe(true);
  expect(await isPaused('from-clip')).toBe(true);
  // By now the other clip has been loaded, so a player for the hovered card would have had time to
  // appear.
  await expect.poll(() => card('square').locator('video').count()).toBe(0);
  await page.emulateMedia({ reducedMotion: 'no-preference' });
});

test('the player of a clip comes with the clip, without the ring that browsers turn before', async () => {
  // The request hangs on a promise that the test resolves itself. The state before the clip
  // arrives therefore lasts until bring() is called, however fast the server is.
  const { promise: isThere, resolve: bring } = Promise.withResolvers<void>();
  const address = '**/night-1280x720.mp4';
  await page.route(address, async (route) => {
    await isThere;
    await route.continue();
  });
  await select('several');
  // Attached is enough here: a video without data need not be visible, it just has to be there
  // without controls.
  await card('several').locator('video:not([controls])').waitFor({ state: 'attached' });
  bring();
  await card('several').locator('video[controls]').waitFor();
  await page.unroute(address);
});

test('the press that selects a clip does not start it, the next one does', async () => {
  const clip = card('upright').getByTestId('node-clip');
  // 40 pixels from the upper left corner, the presses stay off the browser's control bar at the
  // lower edge, so that it is the clip itself that answers them.
  await clip.click({ position: { x: 40, y: 40 } });
  await card('upright').locator('video[controls]').waitFor();
  // The pointer now rests on the clip, which would play it on an unselected card. Selected, it
  // waits for the next press.
  expect(await isPaused('upright')).toBe(true);
  await clip.click({ position: { x: 40, y: 40 } });
  await expect.poll(() => isPaused('upright')).toBe(false);
  await clip.click({ position: { x: 40, y: 40 } });
  await expect.poll(() => isPaused('upright')).toBe(true);
});

test('besides the selected clip, only the few that somebody looked at last are open', async () => {
  await select('done');
  for (const id of ['upright', 'several', 'sound', 'square']) {
    // A clip is found by its test id, a sound by its waveform, which is an svg with the role of an
    // image.
    await card(id).locator('[data-testid=node-clip], svg[role=img]').hover();
    await card(id).locator('video, audio').waitFor({ state: 'attached' });
  }
  // Five cards were opened and four remain: the selected 'done' and the last three under the
  // pointer, 'several', 'sound' and 'square'. 'upright' was looked at before those, so it is the
  // one that closes.
  await expect.poll(() => page.locator('video, audio').count()).toBe(4);
  await expect.poll(() => card('done').locator('video').count()).toBe(1);
  await expect.poll(() => card('upright').locator('video').count()).toBe(0);
});

test('the clip that is shown is the one that others are made from', async () => {
  const before = await node('several');
  await select('several');
  await card('several').hover();
  await card('several').getByTitle('Next video').click();
  await expect
    .poll(() => card('several').getByTestId('node-result-counter').innerText())
    .toBe('3 / 3');
  // The counter counts from one and the index from zero, so "3 / 3" goes with carouselIndex 2 and
  // with the third address of the list as it was before the press.
  expect(await node('several')).toMatchObject({
    carouselIndex: 2,
    resultUrl: before?.resultUrls?.[2],
  });
});

test('the menu of a clip saves the take that it shows, that of a selection all of them', async () => {
  const name = card('several').getByTestId('node-title');
  // getAttribute gives null where the attribute is missing. The first row thus asks for an entry
  // that acts at once, the second for one that opens a further menu.
  for (const [ids, entry, hasMore] of [
    [['several'], 'save-to-device', null],
    [['several', 'done'], 'save-selected-to-device', 'menu'],
  ] as const) {
    await select(...ids);
    await name.click({ button: 'right' });
    const save = page.getByTestId(`context-menu-item-${entry}`);
    expect(await save.getAttribute('aria-haspopup')).toBe(hasMore);
    await page.keyboard.press('Escape');
  }
});

test('the inputs of a clip are used in another way, and back', async () => {
  await select('from-clip');
  await page.getByRole('button', { name: 'Duration of the new part: 3s' }).waitFor();
  const button = card('from-clip').getByTestId('video-switch-source');
  // The label names the mode that a press leads to, the status the one in force: "Switch to Edit"
  // stands beside "Ready to extend". Three presses go through edit and reference back to extend,
  // which the fourth row confirms. Its own press then leaves the card ready to edit.
  for (const [label, status] of [
    ['Switch to Edit', 'Ready to extend'],
    ['Switch to Reference', 'Ready to edit'],
    ['Switch to Extend', '1 reference'],
    ['Switch to Edit', 'Ready to extend'],
  ] as const) {
    await card('from-clip').getByText(status, { exact: true }).waitFor();
    await expect.poll(() => button.innerText()).toBe(label);
    await button.click();
  }
});

test('Space starts and stops the selected sound or clip', async () => {
  for (const id of ['sound', 'upright']) {
    await select(id);
    await card(id).locator('audio, video').waitFor();
    // The values are what isPaused must give after each press: the first starts, the second stops.
    // So the sound is still again before the next card is selected.
    for (const paused of [false, true]) {
      await page.keyboard.press('Space');
      await expect.poll(() => isPaused(id)).toBe(paused);
    }
  }
});

test('after a press on its player, the keys still mean the card, unless the clip fills the screen', async () => {
  await select('upright');
  const clip = card('upright').locator('video[controls]');
  const { width, height } = (await clip.boundingBox())!;
  const isFocused = () => clip.evaluate((player) => player.matches(':focus'));
  // The buttons of the browser's own player can't be reached by a locator, so they are hit by
  // their place: play at the lower left, full screen at the lower right.
  await clip.click({ position: { x: 12, y: height - 25 } });
  await expect.poll(() => isPaused('upright')).toBe(false);
  // If the player kept the focus, the Space that follows would go to it instead of to the card.
  expect(await isFocused()).toBe(false);
  await page.keyboard.press('Space');
  await expect.poll(() => isPaused('upright')).toBe(true);
  await clip.click({ position: { x: width - 14, y: height - 25 } });
  await expect.poll(isFocused).toBe(true);
  expect(await page.evaluate('getComputedStyle(document.fullscreenElement).objectFit')).toBe(
    'contain',
  );
  await page.evaluate('document.exitFullscreen()');
  await expect.poll(isFocused).toBe(false);
});

test('a press on a player moves no view, however much of the clip is out of sight', async () => {
  const before = await view();
  // At twice the size and shifted up, part of the clip lies beyond the edge of the window.
  // Browsers like to scroll a pressed, focused element into sight, which would show as a changed
  // view.
  const above = { x: -600, y: -1240, zoom: 2 };
  await setView(above);
  await select('upright');
  const clip = card('upright').locator('video[controls]');
  const { height } = (await clip.boundingBox())!;
  await page.keyboard.press('Shift');
  await clip.click({ position: { x: 44, y: height - 90 } });
  await expect.poll(() => isPaused('upright')).toBe(false);
  expect(await view()).toEqual(above);
  await setView(before);
});

test('a clip that was started ends with the selection of its card, which then offers to start it again', async () => {
  await select('upright');
  await card('upright').locator('video[controls]').waitFor();
  await page.keyboard.press('Space');
  await expect.poll(() => isPaused('upright')).toBe(false);
  await select('done');
  // The sign for starting appears once the clip has stopped, so its state can then be read without
  // polling.
  await card('upright').locator('[data-testid=node-clip] > span > svg').waitFor();
  expect(await isPaused('upright')).toBe(true);
});

test('a sound that began under the pointer ends with the selection of its card', async () => {
  await card('sound').getByLabel('Audio waveform').hover();
  const sound = card('sound').locator('audio');
  // However long the next steps take, it doesn't end by itself.
  await sound.evaluate((media: { loop?: boolean }) => {
    media.loop = true;
  });
  await expect.poll(() => isPaused('sound')).toBe(false);
  // Selected before the pointer leaves: the other way round, the sound would have stopped by the
  // time its card was selected.
  await select('sound');
  await page.mouse.move(0, 0);
  expect(await isPaused('sound')).toBe(false);
  await select();
  await expect.poll(() => isPaused('sound')).toBe(true);
});

test('a sound that comes under the resting pointer is silent until somebody moves that', async () => {
  const [before, { x, y }] = [await view(), (await node('sound'))!];
  const pointer = { x: 700, y: 450 };
  // Nothing lies there yet.
  await setView({ x: 5000, y: 5000, zoom: 1 });
  await page.mouse.move(pointer.x, pointer.y);
  // At zoom 1 a card is drawn at its own position plus that of the view. Its corner thus comes to
  // 600, 390, and the pointer at 700, 450 rests 100 to the right and 60 below it, without having
  // moved.
  await setView({ x: pointer.x - x - 100, y: pointer.y - y - 60, zoom: 1 });
  // Without this, the silence could merely mean that the browser had not noticed the card under
  // the pointer yet.
  await expect.poll(() => card('sound').evaluate((sound) => sound.matches(':hover'))).toBe(true);
  // The time after which it would begin.
  await page.waitForTimeout(700);
  const isHeard = `[...document.querySelectorAll('audio')].some((sound) => !sound.paused)`;
  expect(await page.evaluate(isHeard)).toBe(false);
  await page.mouse.move(pointer.x + 2, pointer.y);
  await expect.poll(() => isPaused('sound')).toBe(false);
  await setView(before);
});

test('a sound that somebody has started goes on, wherever the pointer goes', async () => {
  const sound = card('sound').locator('audio');
  const place = () => sound.evaluate((media: { currentTime?: number }) => media.currentTime ?? 0);
  await card('sound').getByLabel('Audio waveform').hover();
  const { x, y, width, height } = (await sound.boundingBox())!;
  await page.mouse.move(0, 0);
  await expect.poll(() => isPaused('sound')).toBe(true);
  // Played slowly, it lasts as long as the test.
  await sound.evaluate((media: { playbackRate?: number }) => {
    media.playbackRate = 0.1;
  });
  await page.mouse.move(x + width * 0.5, y + height / 2);
  await expect.poll(() => isPaused('sound')).toBe(false);
  // Once the player can be pressed.
  await sound.click({ position: { x: width * 0.45, y: height / 2 } });
  // At a tenth of the speed, playing alone takes two seconds to get from 0 to 0.2.
  await expect.poll(place).toBeGreaterThan(0.2);
  await page.mouse.move(0, 0);
  await select();

  const heard = await place();
  // A clip that is heard interrupts the sound only while it plays: once the pointer leaves it, the
  // sound goes on although its card is neither selected nor hovered.
  for (const id of ['done', 'upright', 'several', 'square']) {
    await card(id).getByTestId('node-clip').hover();
    await expect.poll(() => isPaused(id)).toBe(false);
    await expect.poll(() => isPaused('sound')).toBe(true);
    await page.mouse.move(0, 0);
    await expect.poll(() => isPaused('sound')).toBe(false);
  }
  await card('sound').getByLabel('Audio waveform').hover();
  // The time after which a resting sound would begin.
  await page.waitForTimeout(700);
  expect(await isPaused('sound')).toBe(false);
  expect(await place()).toBeGreaterThan(heard);

  // Once it is stopped, it begins anew.
  await sound.evaluate((media: { pause?: () => void }) => media.pause?.());
  await page.mouse.move(0, 0);
  await expect.poll(place).toBe(0);
});

test('a clip without sound starts none that was stopped while it played', async () => {
  // Writing to localStorage raises a storage event in other windows only, so this one is told by
  // an event of its own.
  const hear = (mode: string) =>
    page.evaluate(`localStorage.setItem('morlavex-app-audio-mode', '${mode}');
      dispatchEvent(new Event('app-audio-settings-changed'));`);
  await hear('mute-videos');
  await select('sound');
  const sound = card('sound').locator('audio');
  await sound.evaluate((media: { play?: () => unknown }) => media.play?.());
  await card('done').getByTestId('node-clip').hover();
  await expect.poll(() => isPaused('done')).toBe(false);
  // A muted clip has nothing to drown, so the sound plays on beside it. Stopped by hand in the
  // meantime, it must not be taken for one that the clip interrupted and has to bring back.
  expect(await isPaused('sound')).toBe(false);
  await sound.evaluate((media: { pause?: () => void }) => media.pause?.());
  await page.mouse.move(0, 0);
  await expect.poll(() => isPaused('done')).toBe(true);
  expect(await isPaused('sound')).toBe(true);
  await hear('unmute');
});

test('the player of a sound takes no press before it is seen', async () => {
  // Both styles are read in one go, so that each poll compares a single moment and not two halves
  // of a fade.
  const styles = () =>
    page.evaluate<string>(`(() => {
      const { opacity, pointerEvents } = getComputedStyle(document.querySelector('audio'));
      return opacity + ' ' + pointerEvents;
    })()`);
  await card('sound').getByLabel('Audio waveform').hover();
  await expect.poll(styles).toBe('1 auto');
  await page.mouse.move(0, 0);
  await expect.poll(styles).toBe('0 none');
});

test('a clip that this computer can’t decode says so, with and without its sound', async () => {
  const file = join(temporaryFolder('unknown-codec'), 'phone.mp4');
  const codec = ['-c:v', 'libx265', '-x265-params', 'log-level=0', '-tag:v', 'hvc1'];
  // The first round has no sound at all, the second adds a tone. The same file is written anew
  // each time.
  for (const sound of [[], tone()]) {
    record(...film('teal'), ...sound, ...codec, file);
    const resultUrl = `data:video/mp4;base64,${readFileSync(file, 'base64')}`;
    const frame = page.evaluate(`loadVideoFrames().then(
      ({ extractVideoFrameAt }) => extractVideoFrameAt('${resultUrl}', 0))`);
    await expect(frame).rejects.toThrow("can't show this clip");
    // Without a still picture the card has to show the clip itself, and so finds out that it
    // can't.
    await patch('square', { resultUrl, lastFrame: undefined });
    await card('square').getByText("can't show this clip").waitFor();
  }
  await reset();
});

test('a moment is chosen by keys, picture by picture, and used as soon as one goes on elsewhere', async () => {
  await patch('still', { selectedVideoFrameTime: 0 });
  await card('still').getByTestId('freeze-frame-edit').click();
  const slider = card('still').getByTestId('freeze-frame-time');
  await expect.poll(() => slider.isEnabled()).toBe(true);
  for (const key of ['ArrowRight', 'ArrowRight', 'ArrowRight', 'Shift+ArrowRight', 'ArrowLeft']) {
    await slider.press(key);
  }
  // Three steps forward, one second with Shift and one step back make 3/30 + 1 - 1/30, about
  // 1.067. The slider is compared to within 0.05, the stored time below to within 0.005.
  await expect.poll(async () => Number(await slider.inputValue())).toBeCloseTo(1 + 2 / 30, 1);
  await page.getByTestId('audio-transcription-toggle').first().click();
  const chosen = async () => (await node('still'))?.selectedVideoFrameTime;
  await expect.poll(chosen).toBeCloseTo(1 + 2 / 30);
});

test('a clip that rests shows how it begins', async () => {
  // Borrowed from another card, so that the picture can't be mistaken for one that 'several' had
  // before.
  const firstFrame = (await node('upright'))?.lastFrame;
  await patch('several', { firstFrame });
  const picture = card('several').getByTestId('node-clip').locator('img');
  await expect.poll(() => picture.getAttribute('src')).toContain(firstFrame);
});

test('a clip whose still picture is gone shows itself', async () => {
  // No picture answers at this address. The card has to notice the failed load and open the video,
  // though nobody points at it or selects it.
  await patch('square', { lastFrame: '/library/images/gone.png' });
  await card('square').locator('video').waitFor();
});
