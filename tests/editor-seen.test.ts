/*
 * Uses doodles, a text, the pixel eraser and effects all at once, and checks that a screenshot of
 * the editor agrees with the picture saved from the same edit. Each case opens its own picture,
 * commits the edit with another geometry, sets the zoom and then takes screenshots until few
 * enough pixels are strange. The saved picture is made once, at the size the editor reports, and
 * strangePixels lays the two over each other by their middles.
 */
import { afterAll, expect, test } from 'vitest';
import { createDefaultImageEffectsState } from '../shared/image-edit-effects.ts';
import type { EditSnapshot } from '../src/editor/model/snapshot.ts';
import type { Pixels } from './fixtures/adjusted-pixels.ts';
import { openEditorPage, readPng, savedCrop, toPngUrl } from './kit/editor-page.ts';

const { page, close } = await openEditorPage({
  reducedMotion: 'reduce',
  // Small, because each pixel is drawn without a graphics processor here.
  viewport: { width: 760, height: 640 },
});
afterAll(close);
// Only the picture is compared, and not what lies over it.
await page.addStyleTag({
  content: `header, [data-testid$="toolbar-anchor"], [data-testid="image-edit-canvas-stage"] ~ div {
    opacity: 0 !important;
  }`,
});

/** Soft colours in large fields. */
function drawPicture(width: number, height: number): Pixels {
  const data = new Uint8Array(width * height * 4);
  for (let i = 0; i < width * height; i++) {
    const [x, y] = [(i % width) / width, Math.floor(i / width) / height];
    // A chessboard of 8 by 6 fields, every second one 30 brighter in red and green and darker in
    // blue.
    const field = (Math.floor(x * 8) + Math.floor(y * 6)) % 2 ? 30 : 0;
    // The colours stay between 20 and 230, so none is cut off at 0 or 255 before the effects are
    // applied.
    data.set([40 + 150 * x + field, 60 + 140 * y + field, 200 - 150 * x * y - field, 255], i * 4);
  }
  return { width, height, data };
}

/**
 * Places and widths are parts of the picture, so the same line fits each of the sizes below. Its
 * two points are equally wide, and nothing is smoothed.
 */
const line = (id: string, from: [number, number], to: [number, number], color: string) => ({
  id,
  kind: 'stroke',
  brush: 'ink',
  color,
  size: 0.06,
  smoothing: 0,
  velocityResponse: 0,
  points: [from, to].map(([x, y]) => ({ x, y, time: 0, pressure: 0.5, width: 0.06 })),
});
const defaults = createDefaultImageEffectsState();
/**
 * The cast keeps the compiler from checking these fields, so they have to be kept in step with
 * EditSnapshot by hand.
 */
const EVERYTHING = {
  doodleObjects: [
    line('a', [0.2, 0.2], [0.6, 0.3], '#f00'),
    {
      id: 't',
      kind: 'text',
      text: 'Lake',
      x: 0.5,
      y: 0.5,
      width: 0.4,
      height: 0.2,
      rotation: 20,
      color: '#fff',
      fontSize: 0.1,
      size: 'large',
      family: 'sans',
      align: 'center',
      autoSize: true,
    },
  ],
  pixelEraseStrokes: [line('b', [0.4, 0.7], [0.7, 0.6], '#000')],
  effects: {
    ...defaults,
    activeFilter: 'vivid',
    adjustments: { ...defaults.adjustments, exposure: 20, sharpness: 60, vignette: 40 },
  },
} as unknown as Partial<EditSnapshot>;
/**
 * Half of each side: 960 by 656 becomes 480 by 328, just as 328 by 480 does when turned by a
 * quarter. The round corners are transparent in the saved picture, and are left out of the
 * comparison.
 */
const CROP = {
  id: 'one',
  aspect: 'free',
  cornerRadius: 0.2,
  rect: { x: 0.3, y: 0.1, width: 0.5, height: 0.5 },
};

/** Each is seen at just the size in which it is saved. */
test.each<[string, [number, number], Partial<EditSnapshot>, zoom: number]>([
  ['turned and mirrored', [328, 480], { rotation: 90, flipHorizontal: true }, 100],
  ['cropped and straightened', [960, 656], { crops: [CROP], straighten: -5 }, 100],
  ['enlarged three times', [1230, 984], { flipVertical: true }, 300],
])(
  'with every tool used and %s, a picture is saved as it was seen',
  async (_, [width, height], geometry, zoom) => {
    const url = await toPngUrl(drawPicture(width, height));
    const edit = { ...EVERYTHING, ...geometry };
    await page.evaluate(`edited = openEditor(${JSON.stringify(url)})`);
    await page.waitForFunction('edited.view.getState().source');
    // Laid over the snapshot that is there, so that what the edit doesn't name stays as the editor
    // made it.
    await page.evaluate(`{
    edited.selectTool('adjustments');
    const { snapshot } = edited.session.store.getState();
    edited.session.commitSnapshot({ ...snapshot, ...${JSON.stringify(edit)} });
    edited.view.setZoom(${zoom});
  }`);
    // Read after the commit, since cropping and turning change the size of what is shown.
    const shownSize = await page.evaluate<object>('edited.view.getState().displaySize');
    const saved = await savedCrop(page, url, edit, shownSize);
    const picture = page.getByTestId('image-edit-adaptive-viewport');
    async function countStrange() {
      const shot = await picture.screenshot({ animations: 'disabled' });
      // The comma takes the place of a data URL's head, so that readPng finds the base64 part
      // after it.
      return strangePixels(await readPng(`,${shot.toString('base64')}`), saved);
    }
    // Drawn finer and finer while one looks.
    await expect.poll(countStrange, { timeout: 60_000, interval: 1000 }).toBeLessThan(100);
  },
);

/**
 * How many pixels of the middle have a colour that isn't among those around their place, give or take 4
 * of 255: along edges two drawings round differently.
 */
function strangePixels(shown: Pixels, saved: Pixels) {
  // An enlarged picture is cut off by the window, and the screenshot shows its middle: of 1230
  // saved pixels and 700 shown ones, the first 265 are skipped.
  const left = Math.round((saved.width - shown.width) / 2);
  const top = Math.round((saved.height - shown.height) / 2);
  // Above and below the saved picture there is no value, which counts as 0. As an alpha of 0 this
  // makes the loop pass over the place.
  const at = (x: number, y: number, channel: number) =>
    saved.data[((y + top) * saved.width + x + left) * 4 + channel] ?? 0;
  const around = [-1, 0, 1].flatMap((x) => [-1, 0, 1].map((y) => [x, y] as const));
  let count = 0;
  for (let y = 1; y < shown.height - 1; y++) {
    for (let x = 1; x < shown.width - 1; x++) {
      // Where the saved picture lets anything through, the screenshot shows what lies behind it,
      // so such places and their neighbours aren't compared.
      if (around.some(([dx, dy]) => at(x + dx, y + dy, 3) < 255)) continue;
      const isStrange = [0, 1, 2].some((channel) => {
        const color = shown.data[(y * shown.width + x) * 4 + channel] ?? 0;
        if (Math.abs(color - at(x, y, channel)) <= 4) return false;
        const colors = around.map(([dx, dy]) => at(x + dx, y + dy, channel));
        // If the nine saved values of a channel go from 100 to 140, anything from 96 to 144 is
        // accepted. One channel outside is enough to make the pixel strange.
        return color < Math.min(...colors) - 4 || color > Math.max(...colors) + 4;
      });
      if (isStrange) count += 1;
    }
  }
  return count;
}
