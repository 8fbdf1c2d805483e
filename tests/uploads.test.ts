/*
 * Brings pictures, clips and sounds into the canvas by file chooser, drag and drop, and paste, and
 * checks the cards, alerts, placeholders and view that follow. `beforeAll` makes the sample files
 * once, and `beforeEach` empties the canvas, because the tests share one window. `choose` and
 * `drag` hand files to the page, while `holdNextFile` stops an upload halfway so that the time
 * before its arrival can be examined. `longestTask` measures from a trace whether the page stays
 * responsive meanwhile.
 */
import {
  appendFileSync,
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import sharp from 'sharp';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { film, record, tone } from '../server/testing/media-samples.ts';
import { MAX_ASSET_UPLOAD_BYTES } from '../shared/media-types.ts';
import { manyPictures } from './fixtures/canvases.ts';
import { drawPictures } from './fixtures/draw-pictures.ts';
import { addCard } from './kit/add-card.ts';
import { runApplication } from './kit/run-application.ts';
import { traceEvents } from './kit/trace.ts';

const running = runApplication({ isShared: true, isSignedIn: true });
const { find } = running;
/**
 * Paths by short name. It is empty until `beforeAll` has run, so the tests read it within their
 * bodies and not while they are being declared.
 */
const files: Record<string, string> = {};

beforeAll(async () => {
  const { folder } = running.profile;
  await drawPictures(folder, manyPictures(2));
  // Relies on `manyPictures(2)` giving the same addresses as in the call above.
  // `/library/images/lake.png`, for example, becomes `images/lake.png` within the folder.
  for (const [index, { resultUrl }] of manyPictures(2).entries()) {
    files[`lake${index}`] = join(folder, resultUrl!.replace('/library/', ''));
  }
  files.clip = join(folder, 'Final Cut.mov');
  record(...film('teal', 2), files.clip);
  files.sound = join(folder, 'river.flac');
  record(...tone(1), files.sound);
  files.broken = join(folder, 'broken.png');
  // The first 5000 bytes keep the signature of a PNG but not its end, so neither the name nor the
  // beginning gives the damage away.
  writeFileSync(files.broken, readFileSync(files.lake0!).subarray(0, 5000));
  files.letter = join(folder, 'letter.pdf');
  writeFileSync(files.letter, '%PDF-1.4');
});

beforeEach(async () => {
  const { keyboard } = running.application.window;
  // The click on the background comes first, so that the shortcuts act on the canvas and not on a
  // field of the previous test. The poll makes sure that the counts in the next test start from 0.
  await find('canvas-background').click({ position: { x: 700, y: 120 } });
  await keyboard.press('Control+A');
  await keyboard.press('Delete');
  await expect.poll(() => find('canvas-node').count()).toBe(0);
});

async function choose(entry: string, chosen: readonly string[]) {
  // The wait has to begin before the click, or the chooser could open unnoticed.
  const choosing = running.application.window.waitForEvent('filechooser');
  await find(entry).click();
  await (await choosing).setFiles(chosen);
}

/** Answers with what the canvas promises. */
function drag(
  type: 'dragover' | 'drop',
  paths: readonly string[],
  { over = '#canvas-background', y = 400 } = {},
) {
  // The page cannot read paths, so the bytes travel as base64 within the script and become files
  // again there. Each is declared as `image/png`, which makes this helper fit for pictures and not
  // for clips. The pointer is at x = 800 in every case, a number that the test of the drop
  // position counts on.
  const pictures = paths.map((path) => ({
    name: basename(path),
    bytes: readFileSync(path).toString('base64'),
  }));
  return running.application.window.evaluate<string | undefined>(`(() => {
    const data = new DataTransfer();
    for (const { name, bytes } of ${JSON.stringify(pictures)}) {
      const content = Uint8Array.from(atob(bytes), (sign) => sign.charCodeAt(0));
      data.items.add(new File([content], name, { type: 'image/png' }));
    }
    const place = { clientX: 800, clientY: ${y}, bubbles: true, cancelable: true };
    const target = document.querySelector(${JSON.stringify(over)});
    target.dispatchEvent(new DragEvent('${type}', { ...place, dataTransfer: data }));
    return document.querySelector('#canvas-background').dataset.dropping;
  })()`);
}

/** The next file is as slow as the test wants it: it goes when the page calls `letFileGo`. */
const holdNextFile = () =>
  running.application.window.evaluate(`(() => {
    const { send } = XMLHttpRequest.prototype;
    XMLHttpRequest.prototype.send = function (body) {
      window.letFileGo = () => send.call(this, body);
      XMLHttpRequest.prototype.send = send;
    };
  })()`);

/**
 * The copy keeps the extension, and with it the apparent kind of file: index 3 of a PNG becomes
 * "Shot 3.png". A copy with the same index, folder and extension replaces the earlier one, which
 * also undoes anything appended to it.
 */
const copyOf = (path: string, index: number) => {
  const copy = join(dirname(path), `Shot ${index}${extname(path)}`);
  copyFileSync(path, copy);
  return copy;
};

test('twenty files of all kinds are chosen at once; what can’t be used says why, and the others arrive', async () => {
  const { window } = running.application;
  const { lake0, lake1, clip, sound, broken, letter } = files as Record<string, string>;
  const good = [lake0!, clip!, sound!, lake1!];
  // The 14 copies go round the four good files: four of the first picture, four clips, three
  // sounds and three of the second picture. With the four originals and the two bad files that
  // makes 20, of which 18 become cards.
  const copies = Array.from({ length: 14 }, (_, index) => copyOf(good[index % 4]!, index));
  // The transform holds the position and zoom of the canvas, so comparing the strings shows
  // whether the view has moved.
  const view = () =>
    window.evaluate(`document.querySelector('[data-canvas-world]').style.transform`);
  const before = await view();
  await find('canvas-background').click({ button: 'right', position: { x: 300, y: 200 } });
  // The bad files come first and in the middle, so a failure that stopped the rest would show in
  // the count.
  await choose('context-menu-item-upload', [broken!, ...good, letter!, ...copies]);
  await expect.poll(() => find('canvas-node').count()).toBe(18);
  await find('alert').getByText('letter.pdf is no picture, clip or sound.').waitFor();
  await find('alert').getByText('Failed to upload 1 file(s): broken.').waitFor();
  await window.getByText('Final Cut').first().waitFor();
  await window.getByText('river').first().waitFor();
  // Nothing may still be on its way when undoing begins, since a late arrival would add a card
  // again.
  await expect.poll(() => find('coming-media').count()).toBe(0);
  // One step, unless some came much later than others.
  const undo = async () => {
    // Every poll presses the shortcut once more, so it takes as many steps as the arrival made and
    // stops as soon as no card is left. Going further could bring back cards of earlier tests.
    await window.keyboard.press('Control+Z');
    return find('canvas-node').count();
  };
  // The upload moves the view, and the undoing has to take that back together with the cards.
  expect(await view()).not.toBe(before);
  await expect.poll(undo).toBe(0);
  await expect.poll(view).toBe(before);
});

test('one’s own clip goes into the first node of a recipe, also after that could not be made', async () => {
  await find('toolbar-add').click();
  await find('node-library-item-video-edit').click();
  const [source, edit] = [find('canvas-node').first(), find('canvas-node').last()];
  await source.getByTestId('canvas-node-card').click({ button: 'right' });
  // Generating before there is a clip is meant to fail, so that there is a failure for the chosen
  // clip to clear away.
  await find('context-menu-item-generate').click();
  await source.getByText('Failed').waitFor();
  await find('canvas-background').click({ position: { x: 700, y: 120 } });
  await source.getByTestId('canvas-node-card').click();
  await choose('video-choose-file', [files.clip!]);
  await source.getByTestId('node-clip').waitFor();
  await expect.poll(() => source.getByText('Failed').count()).toBe(0);
  await edit.getByTestId('canvas-node-card').click();
  // This shows that the clip has reached the second node through the connection, and not just the
  // card it was put into.
  await edit.getByText('Ready to edit').waitFor();
});

test('an MP4 that holds only sound becomes a sound', async () => {
  const speech = join(running.profile.folder, 'speech.mp4');
  // The extension promises a film, so the sound can be recognised from the content alone.
  record(...tone(1), speech);
  await find('canvas-background').click({ button: 'right', position: { x: 300, y: 200 } });
  await choose('context-menu-item-upload', [speech]);
  await find('canvas-node').getByLabel('Audio waveform').waitFor();
});

/**
 * The part of a Chrome trace event that is needed here. Events that describe a thread carry its
 * name in `args`, and `tid` links them to the tasks which ran on it.
 */
interface TaskEvent {
  name: string;
  tid: number;
  /**
   * Time that the thread spent computing, in microseconds. Unlike elapsed time, it does not grow
   * while other processes hold the processor.
   */
  tdur?: number;
  args: { name?: string };
}

/** What the page has computed longest without a break, in ms: however busy the machine is. */
async function longestTask(during: () => Promise<void>) {
  const events = await traceEvents<TaskEvent>(
    running.application.window,
    'disabled-by-default-devtools.timeline',
    during,
  );
  // The trace covers several threads, so the main one is found by its name first, and the tasks
  // are then picked by its number.
  const main = events.find(({ args }) => args.name === 'CrRendererMain')!;
  const tasks = events.filter(({ name, tid }) => name === 'RunTask' && tid === main.tid);
  // `Math.max` of nothing is -Infinity, which would pass any upper limit, so an empty trace has to
  // fail here.
  expect(tasks.length).toBeGreaterThan(0);
  // From microseconds to milliseconds: a longest task of 120,000 gives 120. Tasks without a
  // measured time count as 0.
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur)) / 1000;
}

test('thirty large photos arrive and leave the window free', async () => {
  const photo = copyOf(files.lake0!, 0);
  // Bytes after the end of a PNG do not belong to the picture, so it still opens, while the file
  // to be read and sent grows by 5 MB.
  appendFileSync(photo, Buffer.alloc(5_000_000));
  const longest = await longestTask(async () => {
    await find('canvas-background').click({ button: 'right', position: { x: 300, y: 200 } });
    // The same path thirty times: equal files must not be merged, as thirty cards are expected.
    // Together they come to more than 150 MB.
    await choose('context-menu-item-upload', Array(30).fill(photo));
    await expect.poll(() => find('canvas-node').count()).toBe(30);
  });
  expect(longest).toBeLessThan(300);
});

// When its card is deleted, the browser takes a while to free its memory.
test('a film of 100 MB arrives byte by byte, tells how far it is, and leaves the window free', async () => {
  const { window } = running.application;
  const path = join(running.profile.folder, 'Long Take.mp4');
  record(...film('teal', 2), path);
  // Empty space is a part of films, too.
  const space = Buffer.alloc(MAX_ASSET_UPLOAD_BYTES - readFileSync(path).length);
  // A box in an MP4 starts with its length as a big-endian number of 32 bits, then four letters
  // for its type. The length includes these eight bytes, which is why the whole buffer is counted.
  // Players skip a box of type `free`, so the film stays valid and the file is exactly
  // `MAX_ASSET_UPLOAD_BYTES` long.
  space.writeUInt32BE(space.length);
  space.write('free', 4);
  appendFileSync(path, space);

  // Notes the progress in every frame, since a value that shows only briefly could slip between
  // two polls from outside. It has to run before the file is chosen.
  await window.evaluate(`(() => {
    window.sharesSeen = [];
    const look = () => {
      const progress = document.querySelector('[data-testid=coming-media] progress');
      if (progress) sharesSeen.push(progress.value);
      requestAnimationFrame(look);
    };
    look();
  })()`);
  // Listens before the upload begins and is awaited after it has ended, by when the request has
  // long been sent.
  const sent = window.waitForRequest(/api\/assets\/videos\/file/);
  const longest = await longestTask(async () => {
    await find('canvas-background').click({ button: 'right', position: { x: 300, y: 200 } });
    await choose('context-menu-item-upload', [path]);
    await find('canvas-node').getByText('Long Take').first().waitFor();
  });
  expect(longest).toBeLessThan(300);
  expect((await sent).headers()['content-type']).toBe('video/mp4');
  const shares = await window.evaluate<number[]>('sharesSeen');
  // A bar that jumps from 0 straight to 1 does not pass: some value in between must have been
  // shown.
  expect(shares.some((share) => share > 0 && share < 1)).toBe(true);
  const videos = join(running.profile.libraryDir, 'videos');
  const stored = readdirSync(videos).filter((name) => name.endsWith('.mp4'));
  const original = readFileSync(path);
  // The name in the library is not known here, so every stored film is compared with the original,
  // all bytes included.
  expect(stored.some((name) => readFileSync(join(videos, name)).equals(original))).toBe(true);
});

test('pictures are dropped where they are to stand, with a sign beforehand', async () => {
  const pictures = [files.lake0!, files.lake1!];
  expect(await drag('dragover', pictures)).toBe('Add 2 files here');
  // The sign has to go with the drop: the attribute is removed, and its value in the dataset is
  // then undefined.
  expect(await drag('drop', pictures)).toBeUndefined();
  await expect.poll(() => find('canvas-node').count()).toBe(2);
  const boxes = await Promise.all(
    (await find('canvas-node-card').all()).map(async (card) => (await card.boundingBox())!),
  );
  const left = Math.min(...boxes.map(({ x }) => x));
  const right = Math.max(...boxes.map(({ x, width }) => x + width));
  // The pictures are centred on the pointer as a group, not one by one. Cards from 590 to 790 and
  // from 810 to 1010, for example, have their common middle at 800.
  expect(Math.abs((left + right) / 2 - 800)).toBeLessThan(3);

  // Others that are dropped at the same place cover none of them.
  await drag('drop', pictures);
  await expect.poll(() => find('canvas-node').count()).toBe(4);
  // Counts the cards that overlap another one. The comparisons are strict, so cards whose edges
  // merely touch do not count as covered.
  const coveredCards = `[...document.querySelectorAll('[data-testid="canvas-node-card"]')]
    .map((card) => card.getBoundingClientRect())
    .filter((one, index, all) => all.some((other, place) => place !== index &&
      one.left < other.right && other.left < one.right &&
      one.top < other.bottom && other.top < one.bottom)).length`;
  await expect.poll(() => running.application.window.evaluate(coveredCards)).toBe(0);
});

test('a file that comes later is awaited in its own shape, where it will stand', async () => {
  const { window } = running.application;
  // Only the first upload is held, because the replacement puts the real `send` back as soon as it
  // is called. The second picture therefore arrives and the first remains a placeholder.
  await holdNextFile();
  await drag('drop', [files.lake0!, files.lake1!]);
  await find('canvas-node').waitFor();
  const boxOf = async (testId: string) => (await find(testId).last().boundingBox())!;
  const shape = async () => {
    const { width, height } = await boxOf('coming-media');
    return width / height;
  };
  // A square placeholder has the ratio 1 and fails. One in the proportion 3:2 has 1.5 and passes,
  // so the shape of the picture has to be known before it arrives.
  await expect.poll(shape).toBeGreaterThan(1.4);
  // Measured while the file is held, because the placeholder is gone once the card has come.
  const awaited = await boxOf('coming-media');
  await window.evaluate('window.letFileGo()');
  await expect.poll(() => find('canvas-node').count()).toBe(2);
  const distance = async () => {
    // `boxOf` takes the last card, which is the one that arrived late.
    const { x, y } = await boxOf('canvas-node-card');
    return Math.hypot(x - awaited.x, y - awaited.y);
  };
  await expect.poll(distance).toBeLessThan(2);
});

test('a picture that is dropped near the lower edge leaves the view where it is, also while it comes', async () => {
  const { window } = running.application;
  const view = () =>
    window.evaluate(`document.querySelector('[data-canvas-world]').style.transform`);
  const before = await view();
  await holdNextFile();
  // Four fifths down the window: at a height of 900 that is y = 720, where a card has little room
  // left below the pointer.
  await drag('drop', [files.lake0!], { y: await window.evaluate('innerHeight * 0.8') });
  // Besides showing the state to be checked, the placeholder has to be there before the file is
  // let go: `letFileGo` exists only once the page has tried to send.
  await find('coming-media').waitFor();
  expect(await view()).toBe(before);
  await window.evaluate('window.letFileGo()');
  await find('canvas-node').waitFor();
  expect(await view()).toBe(before);
});

test('the card of a dropped picture comes with the picture, and is not empty at first', async () => {
  const { window } = running.application;
  // The observer has to be in place before the drop. It looks at the picture at the moment it
  // enters the document and then disconnects, so a picture that finishes loading later cannot turn
  // the answer into true.
  await window.evaluate(`new MutationObserver((_, observer) => {
    const picture = document.querySelector('[data-testid=canvas-node] img');
    if (!picture) return;
    window.cameWithPicture = picture.dataset.loaded === 'true';
    observer.disconnect();
  }).observe(document.body, { childList: true, subtree: true })`);
  await drag('drop', [files.lake0!]);
  await find('canvas-node').locator('img').waitFor();
  expect(await window.evaluate('window.cameWithPicture')).toBe(true);
});

test('a folder brings what is in it, all of it selected', async () => {
  const { window } = running.application;
  const folder = join(running.profile.folder, 'Holiday');
  mkdirSync(join(folder, 'Day 2'), { recursive: true });
  copyFileSync(files.lake0!, join(folder, 'beach.png'));
  copyFileSync(files.lake1!, join(folder, 'Day 2', 'hill.png'));
  copyFileSync(files.letter!, join(folder, 'letter.pdf'));
  // A `DataTransfer` built by a script cannot hold a folder, so the drag goes through the
  // browser's own protocol, which takes real paths.
  const browser = await window.context().newCDPSession(window);
  const data = { items: [], files: [folder], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await browser.send('Input.dispatchDragEvent', { type, x: 800, y: 400, data });
  }
  await expect.poll(() => find('canvas-node').count()).toBe(2);
  // The letter within the folder is passed over without a word, whereas one that is chosen
  // directly gets an alert.
  await expect.poll(() => find('alert').count()).toBe(0);
  // Nothing is selected by the test itself, so the key can empty the canvas only if the arrival
  // has selected both cards.
  await window.keyboard.press('Delete');
  await expect.poll(() => find('canvas-node').count()).toBe(0);
});

test('copied files are pasted as they are, not as their names', async () => {
  const { window } = running.application;
  const sent = window.waitForRequest(/api\/assets\/videos\/file/);
  // Three files are pasted and two cards are expected, since the broken picture fails. The text
  // that is added to the same clipboard must not become a third card.
  const copied = [files.clip!, files.broken!, files.lake0!].map((path) => ({
    name: basename(path),
    type: path.endsWith('.mov') ? 'video/quicktime' : 'image/png',
    bytes: readFileSync(path).toString('base64'),
  }));
  await window.evaluate(`(() => {
    const clipboardData = new DataTransfer();
    for (const { name, type, bytes } of ${JSON.stringify(copied)}) {
      const content = Uint8Array.from(atob(bytes), (sign) => sign.charCodeAt(0));
      clipboardData.items.add(new File([content], name, { type }));
    }
    clipboardData.setData('text/plain', 'Final Cut.mov');
    dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
  })()`);
  await sent;
  await expect.poll(() => find('canvas-node').count()).toBe(2);
  await find('canvas-node').getByText('Final Cut').first().waitFor();
  // A pasted picture is reported under a general name, not as "broken", while the clip above keeps
  // its own.
  await find('alert').getByText('Failed to upload 1 file(s): Pasted Image.').waitFor();
});

test('an empty card takes a picture of this computer', async () => {
  await addCard(running.application.window, { x: 500, y: 250 });
  await choose('image-choose-file', [files.lake0!]);
  await find('canvas-node-card').getByAltText('Uploaded').waitFor();
});

test('what the library wires for cutting a clip takes a clip of this computer', async () => {
  await find('toolbar-add').click();
  await find('node-library-item-video-trim').click();
  await running.application.window.keyboard.press('Escape');
  // The recipe brings more than one node, so the one that takes the clip is found by its text.
  await find('canvas-node').filter({ hasText: 'Source Video' }).click();
  await choose('video-choose-file', [files.clip!]);
  await find('canvas-node').getByText('Not trimmed yet').waitFor();
});

test('a picture that is dropped on an empty card fills it', async () => {
  await addCard(running.application.window, { x: 500, y: 250 });
  // Clicking elsewhere takes the selection off the card. The button for choosing a file has to be
  // gone, so that the drop meets the bare card.
  await find('canvas-background').click({ position: { x: 900, y: 700 } });
  await find('image-choose-file').waitFor({ state: 'detached' });
  const card = '[data-testid="canvas-node-card"]';
  expect(await drag('dragover', [files.lake0!], { over: card })).toBe(
    'Put this file into the node',
  );
  await drag('drop', [files.lake0!], { over: card });
  await find('canvas-node-card').getByAltText('Uploaded').waitFor();
  // The picture must fill the card that is there, not add a second one beside it.
  await expect.poll(() => find('canvas-node').count()).toBe(1);
});

test('a card whose project is left meanwhile has its file when that opens again', async () => {
  const { window } = running.application;
  await holdNextFile();
  await addCard(running.application.window, { x: 500, y: 250 });
  await choose('image-choose-file', [files.lake0!]);
  await find('image-choose-file').getByText('Bringing it in').waitFor();
  // The project is saved while the upload is held, so what is stored has the card without its
  // picture. Leaving before "Saved" appears would leave open what was stored.
  await window.keyboard.press('Control+S');
  await find('topbar-save-state').getByText('Saved').waitFor();
  await find('topbar-projects').click();
  await find('projects-new').click();
  await find('empty-hint').waitFor();

  // Whoever comes back before it has arrived sees how far it is.
  const open = async () => {
    await find('topbar-projects').click();
    await find('project-row').getByRole('button').first().click();
  };
  await open();
  await find('canvas-node-card').getByText('Bringing it in').waitFor();
  await find('topbar-projects').click();
  await find('projects-new').click();
  await find('empty-hint').waitFor();

  // The file is let go while another project is open, and its response is awaited before
  // returning. The picture must therefore reach a card that is not on the canvas at that time.
  const arrived = window.waitForResponse(/api\/assets\/images\/file/);
  await window.evaluate('window.letFileGo()');
  await arrived;
  await open();
  await find('canvas-node-card').getByAltText('Uploaded').waitFor();
});

test('a black logo without a background can be seen', async () => {
  const logo = join(running.profile.folder, 'logo.png');
  const black = { width: 200, height: 100, channels: 4, background: '#111' } as const;
  // The result is 200 by 300 pixels: the black logo fills the middle third, with a transparent
  // strip of 100 above and below.
  await sharp({ create: black })
    .extend({ top: 100, bottom: 100, background: 'transparent' })
    .png()
    .toFile(logo);
  await find('canvas-background').click({ button: 'right', position: { x: 300, y: 200 } });
  await choose('context-menu-item-upload', [logo, files.lake0!]);
  const picture = find('canvas-node-card').getByAltText('Uploaded').first();
  /** How bright the picture is in its middle and above the logo. */
  const brightness = async () => {
    const seen = sharp(await picture.screenshot()).greyscale();
    const { data, info } = await seen.raw().toBuffer({ resolveWithObject: true });
    const { width, height } = info;
    // After `greyscale`, the raw data has one byte per pixel, row after row. In a picture of 300
    // by 450, the middle is at 225 * 300 + 150 = 67650 and the point above the logo at 45 * 300 +
    // 150 = 13650.
    return [0.5, 0.1].map((y) => data[Math.round(y * height) * width + Math.round(width / 2)]!);
  };
  // The logo's #111 is a grey of 17, just under the limit of 20. The backdrop seen through the
  // transparent part has to be brighter than 70, so that the two can be told apart.
  await expect.poll(async () => (await brightness())[0]).toBeLessThan(20);
  await expect.poll(async () => (await brightness())[1]).toBeGreaterThan(70);
});
