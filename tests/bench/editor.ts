/*
 * Measures the image editor in a page: opening and saving a large photo, moving a slider and
 * drawing a stroke. The work runs as scripts inside the page, which hand `file`, `photo`, `edited`
 * and `isSeen` to one another as globals, so their order matters: the photo is loaded first,
 * pictures are watched before any is shown, and saving needs the editor that opening left behind.
 * `printWait` times whole steps, while `followMouse` moves a real pointer and traces the frames.
 */
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { openEditorPage } from '../kit/editor-page.ts';
import { traceFrames } from './frames.ts';
import { meanAndWorst, milliseconds, print } from './report.ts';

/** Edits a photograph of 24 megapixels. Below each figure stands what the bare browser needs for as much. */
export async function benchEditor() {
  const { page, close } = await openEditorPage();
  try {
    const photo = await drawPhoto();
    // Kept as a blob, from which each opening can make a fresh object URL.
    await page.evaluate(`(async () => {
      file = await (await fetch('${photo}')).blob();
    })()`);
    // Has to come before the first picture, since it marks only `img` elements that are created
    // afterwards.
    await page.evaluate(`(${watchPictures})()`);
    // A rehearsal of both ways, so that what a page does only once falls outside the figures.
    await page.evaluate(`(${openOnce})().then(${showBare})`);
    await printWait(page, 'opening a photo, until it is seen', showBare, openPhoto);
    await printWait(page, 'saving it', saveBare, savePhoto);

    await page.getByTestId('image-edit-tool-adjustments').click();
    const countOf = 'edited.view.getState().renderCount';
    // The count runs on from the opening, so only the difference belongs to the slider.
    const before = await page.evaluate<number>(countOf);
    const slider = await followMouse(page, 'image-edit-effect-slider');
    const seen = (await page.evaluate<number>(countOf)) - before;
    print('moving a slider, work of the window for a frame', meanAndWorst(slider));
    print('  adjusted photos that are seen in 120 frames', `${seen}`);

    await page.getByTestId('image-edit-tool-doodle').click();
    const stroke = await followMouse(page, 'image-edit-drawing-canvas');
    print('drawing a stroke on it, work of the window for a frame', meanAndWorst(stroke));
    // The editor is closed first, so that the bare canvas is measured without it.
    await page.evaluate(`closeEditor(); (${drawOnBare})()`);
    print('  bare', meanAndWorst(await followMouse(page, 'bare')));
    await page.evaluate(`(${slideBare})()`);
    print('a bare slider', meanAndWorst(await followMouse(page, 'bare-slider')));
  } finally {
    await close();
  }
}

async function drawPhoto() {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  // Enlarged four times along each side, this becomes 6000 by 4000, or 24 million pixels.
  const create = { width: 1500, height: 1000, channels: 3, background: '#000', noise } as const;
  const small = await sharp({ create }).png().toBuffer();
  const file = await sharp(small).resize(6000, 4000).jpeg().toBuffer();
  return `data:image/jpeg;base64,${file.toString('base64')}`;
}

/** The time that it takes, and the longest for which the window answered nobody. */
async function printWait(page: Page, what: string, bare: string, work: string) {
  // Calls `watch` with the script as its argument. A timer beats as fast as it can, and the
  // longest gap between two beats is the stall. The time stops when the work is done, but the beat
  // goes on for another second, so a stall that comes just afterwards is still caught.
  const measure = (script: string) =>
    page.evaluate<{ time: number; stall: number }>(`(${watch})(${script})`);
  // The bare script runs first, and the reversed list prints it last, below the figure it is
  // compared with.
  const figures = { '  bare': await measure(bare), [what]: await measure(work) };
  for (const [name, { time, stall }] of Object.entries(figures).reverse()) {
    print(name, `${milliseconds(time)}, the window stood still for ${milliseconds(stall)}`);
  }
}

/** Runs in the page, as all that follows. */
const watch = `async (work) => {
  const start = performance.now();
  let last = start;
  let stall = 0;
  const beat = setInterval(() => {
    stall = Math.max(stall, performance.now() - last);
    last = performance.now();
  });
  await work();
  const time = performance.now() - start;
  await new Promise((done) => setTimeout(done, 1000));
  clearInterval(beat);
  return { time, stall };
}`;

/** What a window does once, such as loading its sounds, has long been done when somebody edits. */
const openOnce = `async () => {
  const canvas = new OffscreenCanvas(30, 20);
  canvas.getContext('2d');
  openEditor(URL.createObjectURL(await canvas.convertToBlob()));
  await new Promise((done) => setTimeout(done, 3000));
  closeEditor();
}`;

/** Notes when a picture has reached the screen. */
const watchPictures = `() => {
  const create = document.createElement.bind(document);
  document.createElement = (name, ...rest) => {
    const element = create(name, ...rest);
    if (name === 'img') element.setAttribute('elementtiming', 'photo');
    return element;
  };
  isSeen = false;
  new PerformanceObserver(() => { isSeen = true; }).observe({ type: 'element' });
}`;

/** At a new address, or the browser would remember it from the last time. */
const showBare = `async () => {
  const image = document.createElement('img');
  image.src = URL.createObjectURL(file);
  image.style = 'position: fixed; inset: 0; width: 882px';
  isSeen = false;
  document.body.append(image);
  while (!isSeen) await new Promise((next) => setTimeout(next));
  setTimeout(() => image.remove());
}`;

/**
 * Either sign will do: the picture itself has been painted, or the editor has rendered its preview
 * at least once. `edited` stays set for `savePhoto`.
 */
const openPhoto = `async () => {
  photo = URL.createObjectURL(file);
  isSeen = false;
  edited = openEditor(photo);
  // Its preview can be there first.
  while (!isSeen && !edited.view.getState().renderCount) {
    await new Promise((next) => setTimeout(next));
  }
}`;

/**
 * Scales 6000 by 4000 down to 1800 by 1200, the same longest side that `savePhoto` asks for.
 */
const saveBare = `async () => {
  const size = { resizeWidth: 1800, resizeHeight: 1200, resizeQuality: 'high' };
  const image = await createImageBitmap(file, size);
  const canvas = new OffscreenCanvas(1800, 1200);
  canvas.getContext('2d').drawImage(image, 0, 0);
  await canvas.convertToBlob();
}`;

/**
 * Reads the state of the open editor, so it must run after `openPhoto` and before `closeEditor`.
 */
const savePhoto = `async () => {
  const { snapshot } = edited.session.store.getState();
  const { displaySize: shownSize } = edited.view.getState();
  await renderEditedCrop({ imageUrl: photo, snapshot, shownSize, longestSide: 1800 });
}`;

/**
 * As large as the photo in `showBare`: 882 wide at a ratio of 3 to 2 gives 588.
 */
const drawOnBare = `() => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 882, height: 588 });
  canvas.dataset.testid = 'bare';
  document.body.append(canvas);
  const context = canvas.getContext('2d');
  context.lineWidth = 6;
  canvas.onpointermove = ({ offsetX, offsetY }) => {
    context.lineTo(offsetX, offsetY);
    context.stroke();
  };
}`;

/**
 * Nothing listens to this input, so its figure is the browser's own work for a slider.
 */
const slideBare = `() => {
  const slider = Object.assign(document.createElement('input'), { type: 'range' });
  slider.dataset.testid = 'bare-slider';
  document.body.append(slider);
}`;

/** What the main thread does for each frame while a hand moves over something. */
async function followMouse(page: Page, testId: string) {
  const box = await page.getByTestId(testId).boundingBox();
  if (!box) throw new Error(`${testId} can't be seen`);
  const { mouse } = page;
  let isOver = false;
  // Runs beside the trace until `isOver` is set.
  const move = async () => {
    for (let i = 0; !isOver; i += 1) {
      // Swings between 0.1 and 0.9 of the width, to and fro in about 126 moves, while the height
      // climbs from 0.3 to 0.7 and starts over after 200. The pointer so stays within the element.
      const part = 0.5 + 0.4 * Math.sin(i / 20);
      await mouse.move(box.x + part * box.width, box.y + (0.3 + (i % 200) / 500) * box.height);
    }
  };
  await mouse.move(box.x + box.width / 2, box.y + box.height / 2);
  await mouse.down();
  const moving = move();
  // The gesture is empty because the mouse outside the page already does the moving.
  const frames = await traceFrames(page, '() => {}');
  isOver = true;
  // The last move has to finish before the button is let go, or it would come after the end of the
  // drag.
  await moving;
  await mouse.up();
  return frames;
}
