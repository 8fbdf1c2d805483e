/*
 * Drives the running application through its window and checks that a shown picture, still or
 * trimmed part is what gets copied, saved or handed to the next card. Cards are put on the canvas
 * with addresses of files in the library, and the tests then work by mouse and keyboard. Results
 * are read back from the clipboard, from saved files, from the window or from the requests that
 * the provider sandbox has recorded. The tests share one application, so a new canvas is opened
 * before each of them. The clipboard and the folder of the profile are not reset here between
 * tests.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import { film, record, tone } from '../server/testing/media-samples.ts';
import { readRecording } from '../server/utils/ffmpeg.ts';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { parseCanvasClipboardHtml } from '../src/canvas/clipboard/read-html.ts';
import { buildCanvasClipboardHtml } from '../src/canvas/clipboard/write-html.ts';
import { clipPath, picturePath } from './fixtures/pictures.ts';
import { askShell } from './kit/ask-shell.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

/**
 * Shared by the tests below, which reach its window, profile and providers through this object.
 * Those are read inside functions, when a test or hook runs, and not while the file loads.
 */
const running = runApplication({
  isShared: true,
  isSignedIn: true,
  hasProviders: true,
  prepare: ({ env, folder }) => {
    // A test writes `{ filePath }` as JSON to this file before it chooses "save to device", and
    // then expects the saved file at that path.
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
  },
});

beforeEach(() => openNewCanvas(running.application.window));

const { find } = running;

const paste = (...nodes: WorkflowNode[]) => pasteNodes(running, ...nodes);
const readClipboard = () => askShell(running.application.window, 'read-clipboard');

/** The colours of a picture, whichever way it came. */
const coloursOf = async (picture: Buffer) =>
  (await sharp(picture).resize(8, 8).removeAlpha().raw().toBuffer()).toString('hex');

test('with one of four pictures stopped, the one in sight is copied, saved and built upon', async () => {
  const { window } = running.application;
  // Three results, but four variations, as a cancelled one is put in front of them below. So
  // `results[0]`, which is also `resultUrl`, stands at place 2 of 4. An index into one list is off
  // by one in the other.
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
  // Nine characters are cut, the length of `/library/`, which leaves a path inside the library
  // folder. The picture is compared by 8 × 8 pixels of three bytes each, so files that are encoded
  // differently can still be equal.
  const wanted = await coloursOf(readFileSync(join(running.profile.libraryDir, shown.slice(9))));

  await find('canvas-node').click();
  await window.keyboard.press('Control+c');
  // Gives nothing to compare as long as the clipboard has no picture, so the poll below goes on
  // asking instead of failing at once. What follows the comma of a data URL is its base64 content.
  const copied = async () => {
    const data = (await readClipboard()).imageDataUrl.split(',')[1];
    return data && coloursOf(Buffer.from(data, 'base64'));
  };
  await expect.poll(copied).toBe(wanted);

  const filePath = join(running.profile.folder, 'saved.png');
  // Has to be written before the menu is used, as the saving that follows takes its path from
  // here.
  writeFileSync(join(running.profile.folder, 'dialogs'), JSON.stringify({ filePath }));
  await find('canvas-node').click({ button: 'right' });
  await find('context-menu-item-save-to-device').hover();
  await find('context-menu-item-this-item').click();
  // `false` stands for a file that isn't there yet, which keeps the poll going. Without this
  // check, reading would throw first.
  await expect.poll(() => existsSync(filePath) && coloursOf(readFileSync(filePath))).toBe(wanted);

  await find('node-connector-right').click();
  await find('context-menu-item-image-node').click();
  await window.getByTitle('Image 2 of 4').waitFor();
  const input = await window.getByTitle('Image 2 of 4').locator('img').getAttribute('src');
  // The new card must take the picture in sight, which is 2 of 4, and not the cancelled first one.
  // The leading slash is left out, so the path may stand anywhere within the address.
  expect(input).toContain(shown.slice(1));
});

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
  // The field takes no key before it is enabled, so "End" would be lost if it were pressed
  // earlier.
  await expect.poll(() => find('freeze-frame-time').isEnabled()).toBe(true);
  await find('freeze-frame-time').press('End');
  // Whoever goes on elsewhere needn't press "Done".
  await find('canvas-node').first().click();
  await still.click();
  // Cuts the query, so `/a.png?v=2` and `/a.png` count as the same file. Two addresses that differ
  // only there still show one picture.
  const fileOf = async (picture: typeof still) =>
    (await picture.getAttribute('src'))?.replace(/\?.*/, '');
  // Read while the clip still exists, and after the editor was left. It is compared again once the
  // clip is deleted.
  const file = await fileOf(still);

  await window.keyboard.press('Control+c');
  // Undefined until the clipboard holds cards of the canvas. The match then fails and the poll
  // asks again. The copied card also shows which frame was kept: "End" is expected to become 1.95.
  const copied = async () => parseCanvasClipboardHtml((await readClipboard()).html)?.nodes[0];
  await expect.poll(copied).toMatchObject({ type: 'Image', selectedVideoFrameTime: 1.95 });

  // The clip was there before its still, so it is the first card. It has to be selected again, as
  // the click on the still has moved the selection.
  await find('canvas-node').first().click();
  await window.keyboard.press('Delete');
  // The name of the picture tells the two states apart: "Freeze frame" while it follows the clip,
  // "Generated" once it stands for itself. Undo has to bring the first name back.
  const result = window.getByRole('img', { name: 'Generated' });
  await result.waitFor();
  expect(await fileOf(result)).toBe(file);
  await window.keyboard.press('Control+z');
  await still.waitFor();
});

/**
 * Matches the whole type, so `Video` doesn't find a card of the type `Video Trim`. Several cards
 * can have one type, hence `last()` further down.
 */
const card = (type: string) =>
  running.application.window.locator(`[data-testid=canvas-node][data-node-type="${type}"]`);

const done = { status: 'success', model: 'Upload', isUploadedAsset: true } as const;
const nodes = [
  makeNode('clip', 'Video', { ...done, resultUrl: '/library/videos/take.mp4' }),
  makeNode('sound', 'Audio', { ...done, y: 420, resultUrl: '/library/audios/river.wav' }),
];

/** Six seconds of each. */
async function pasteRecordings() {
  // The recordings are made before the cards are pasted, because `nodes` holds nothing but their
  // addresses.
  const { libraryDir } = running.profile;
  for (const folder of ['videos', 'audios']) {
    mkdirSync(join(libraryDir, folder), { recursive: true });
  }
  // Three colours of two seconds each are joined to six seconds, as long as the tone. The cuts
  // below rely on this length.
  const colours = ['red', 'green', 'blue'].flatMap((colour) => film(colour, 2));
  const joined = ['-filter_complex', 'concat=n=3,scale=640:360,setsar=1'];
  record(...colours, ...joined, join(libraryDir, 'videos/take.mp4'));
  record(...tone(6), join(libraryDir, 'audios/river.wav'));
  const html = buildCanvasClipboardHtml(nodes, '');
  await askShell(running.application.window, 'write-clipboard', { html });
  await find('canvas-background').click({ button: 'right', position: { x: 300, y: 400 } });
  await find('context-menu-item-paste').click();
  await card('Audio').waitFor();
}

async function useOwnKey() {
  // Waits for "Connected" before it closes the dialog, so the key is in use by the time a test
  // orders something from this service.
  const { keyboard } = running.application.window;
  await keyboard.press('Control+,');
  await find('api-provider-key-fal').fill('fal-key');
  await keyboard.press('Enter');
  await find('api-provider-connection-fal').getByText('Connected').waitFor();
  await find('api-provider-close').click();
}

async function lengthOf(file: string) {
  const { duration } = await readRecording(file);
  // Rounds to tenths, since a cut rarely has exactly the length that was asked for: 1.97 becomes
  // 19.7, then 20, then 2.
  return Math.round(duration * 10) / 10;
}

async function lengthOfSent(address: string) {
  // `readRecording` is given a path, so the content of the address is first saved under its last
  // part. Calls that run side by side need addresses that end differently, or they would write to
  // the same file.
  const file = join(running.profile.folder, basename(address));
  writeFileSync(file, Buffer.from(await (await fetch(address)).arrayBuffer()));
  return lengthOf(file);
}

test('parts of a clip and of a sound are cut, saved and built upon', async () => {
  const { window } = running.application;
  await useOwnKey();
  await pasteRecordings();

  await card('Video').click({ position: { x: 60, y: 60 } });
  await card('Video').getByTestId('node-connector-right').click();
  await find('context-menu-item-trim').click();
  const clip = card('Video Trim');
  await clip.getByTestId('trim-edit').click();
  const ends = (which: 'start' | 'end') =>
    clip.getByTestId(`trim-${which}`).getAttribute('aria-valuetext');
  await expect.poll(() => ends('end')).toBe('00:06.00');
  await expect.poll(() => clip.getByRole('presentation').count()).toBe(9);
  // Each press moves the start by one second, so two lead from 0 to `00:02.00`.
  await window.keyboard.press('Shift+ArrowRight');
  await window.keyboard.press('Shift+ArrowRight');
  expect(await ends('start')).toBe('00:02.00');
  const [strip, end] = await Promise.all(
    ['trim-strip', 'trim-end'].map(async (id) => (await clip.getByTestId(id).boundingBox())!),
  );
  await window.mouse.move(end!.x + 3, end!.y + 20);
  await window.mouse.down();
  // A third of the strip is two of its six seconds, which moves the end from 6 to about 4. The
  // pointer takes hold 3 pixels inside the handle, and the same 3 are added to the target, so the
  // distance is exactly that third.
  await window.mouse.move(end!.x + 3 - strip!.width / 3, end!.y + 20, { steps: 5 });
  await window.mouse.up();
  // Pixels are no hundredths.
  expect(await ends('end')).toMatch(/^00:0(3.9|4.0)/);
  await clip.getByTestId('trim-edit').click();
  await clip.getByTestId('node-clip').waitFor();

  const filePath = join(running.profile.folder, 'part.mp4');
  writeFileSync(join(running.profile.folder, 'dialogs'), JSON.stringify({ filePath }));
  await clip.click({ button: 'right', position: { x: 60, y: 100 } });
  await find('context-menu-item-save-to-device').click();
  await find('alert').getByText(`Saved as ${filePath}`).waitFor();
  // From 2 to about 4 seconds. `lengthOf` evens out what the drag missed: an end at 3.97 gives
  // 1.97 and counts as 2.
  expect(await lengthOf(filePath)).toBe(2);

  await card('Audio').click({ position: { x: 60, y: 20 } });
  await card('Audio').getByTestId('node-connector-right').click();
  await find('context-menu-item-audio-trim').click();
  const sound = card('Audio Trim');
  await sound.getByTestId('trim-edit').click();
  await sound.getByTestId('trim-duration').fill('1.5');
  await window.keyboard.press('Enter');
  await sound.getByTestId('trim-edit').click();
  // The editor has to be gone before the connector is used. Here the sound is closed properly with
  // 1.5 seconds, which the shorter cut below replaces.
  await sound.getByTestId('audio-trim-editor').waitFor({ state: 'detached' });

  await sound.getByTestId('node-connector-right').click();
  await find('context-menu-item-video-node').click();
  await find('node-prompt-input').fill('The river goes on');
  await clip.click({ position: { x: 60, y: 100 } });
  // The clip it was cut from is a `Video` card too, so the new card is found as the last one.
  await clip.getByTestId('node-connector-right').dragTo(card('Video').last());

  // What is seen there counts, even if somebody goes on without "Done".
  await sound.getByTestId('trim-edit').click();
  await sound.getByTestId('trim-duration').fill('1');
  await window.keyboard.press('Enter');
  await card('Video')
    .last()
    .click({ position: { x: 60, y: 20 } });
  await find('node-generate-button').click();
  const orders = () => running.providers.requests('POST /fal/queue/*endpoint');
  // The request arrives some time after the click. Exactly one is expected, so an order sent twice
  // fails here if the poll sees both.
  await expect.poll(async () => (await orders()).length).toBe(1);
  const [order] = await orders();
  const { video_urls, audio_urls } = order!.notes.input;
  const sent = [...video_urls, ...audio_urls];
  // The files that were sent are measured, not the numbers on the cards: 2 seconds of the clip,
  // and 1 second of the sound instead of the earlier 1.5.
  expect(await Promise.all(sent.map(lengthOfSent))).toEqual([2, 1]);
});
