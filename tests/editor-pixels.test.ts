/*
 * Compares pictures that the editor saves with pixels computed apart from it, for each adjustment
 * and filter on its own and for many at once. One small picture is drawn for all tests;
 * adjustPixels gives the expected result from the same uniforms, and savedCrop gives the editor's.
 * The last test compares the live preview with the saved picture instead.
 */
import { afterAll, expect, test } from 'vitest';
import { clamp } from '../shared/clamp.ts';
import {
  createDefaultImageEffectsState,
  getImageEffectsUniforms,
  IMAGE_ADJUSTMENTS,
  IMAGE_FILTERS,
  type ImageEffectsState,
} from '../shared/image-edit-effects.ts';
import type { EditSnapshot } from '../src/editor/model/snapshot.ts';
import { adjustPixels, type Pixels } from './fixtures/adjusted-pixels.ts';
import { farthest, openEditorPage, readPng, savedCrop, toPngUrl } from './kit/editor-page.ts';
import { createRandom } from './kit/random.ts';

const editor = await openEditorPage();
afterAll(editor.close);

type Edit = Partial<EditSnapshot>;

/** Every hue from dark to bright, with edges, noise, and two places that let something through. */
function drawPicture(width: number, height: number): Pixels {
  const { between } = createRandom(7);
  const data: number[] = [];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // Between 0 and 1 along the width. The shifts of 0, 2 and 4 below set red, green and blue
      // apart, which gives the changing hues.
      const wave = (shift: number) => 0.5 + 0.5 * Math.sin((x / width) * 9 + shift);
      // Brighter from top to bottom, and by another 0.1 in every second stripe of five pixels,
      // which makes the edges.
      const light = y / height + (Math.floor(x / 5) % 2 ? 0.1 : 0);
      // At 48 by 32 these are the last 4 by 4 pixels, fully transparent. The thin place on the
      // left is 6 by 7 and half transparent.
      const isHole = x > width - 5 && y > height - 5;
      const isThin = x < 6 && y > height - 8;
      // A browser keeps thin colours coarsely, and for pure ones such a rounding decides.
      const paleness = isThin ? 0.8 : 0;
      for (const shift of [0, 2, 4]) {
        // In the thin place a fifth of the colour is left, on top of a grey of 96.
        const value = 255 * light * wave(shift) * (1 - paleness) + 120 * paleness;
        // The brightest stripes and the noise can go beyond 255 or below 0.
        data.push(clamp(Math.round(value + between(-6, 6)), 0, 255));
      }
      data.push(isHole ? 0 : isThin ? 128 : 255);
    }
  }
  return { width, height, data };
}

const picture = drawPicture(48, 32);
const url = await toPngUrl(picture);

const save = (edit: Edit, shownSize = { width: 48, height: 32 }) =>
  savedCrop(editor.page, url, edit, shownSize);

const adjusted = (
  adjustments: Partial<ImageEffectsState['adjustments']>,
  activeFilter: ImageEffectsState['activeFilter'] = 'original',
): ImageEffectsState => {
  // The adjustments are copied and then overlaid, so what isn't named keeps its default.
  const state = createDefaultImageEffectsState();
  return { ...state, activeFilter, adjustments: { ...state.adjustments, ...adjustments } };
};

const EFFECTS: [name: string, effects: ImageEffectsState][] = [
  ...IMAGE_ADJUSTMENTS.flatMap(({ id, min }) =>
    [70, ...(min < 0 ? [-70] : [])].map((value): [string, ImageEffectsState] => [
      `${id} ${value}`,
      adjusted({ [id]: value }),
    ]),
  ),
  ...IMAGE_FILTERS.map(({ id }): [string, ImageEffectsState] => [id, adjusted({}, id)]),
  [
    'many at once',
    adjusted(
      {
        exposure: 20,
        brilliance: 40,
        shadows: 30,
        contrast: 25,
        vibrance: 50,
        warmth: -30,
        sharpness: 60,
        definition: 40,
        'noise-reduction': 50,
        vignette: 40,
      },
      'vivid-warm',
    ),
  ],
];

/** Mirrored, then turned by a quarter, then a part of that. */
const PLACED: Edit = {
  rotation: 90,
  flipHorizontal: true,
  crops: [
    {
      id: 'one',
      aspect: 'free',
      cornerRadius: 0,
      rect: { x: 0.25, y: 0.25, width: 0.5, height: 0.5 },
    },
  ],
};
/**
 * Does to plain pixels what PLACED asks of the editor, by looking up for each pixel of the result
 * where it came from. Of 48 by 32 it makes 16 by 24: the first pixel is from column 47 - 12 = 35
 * and row 31 - 8 = 23, the last from column 12 and row 8. Both sides of the picture must be
 * divisible by four.
 */
function place({ width, height, data }: Pixels): Pixels {
  const size = { width: height / 2, height: width / 2 };
  const placed: number[] = [];
  for (let y = 0; y < size.height; y++) {
    for (let x = 0; x < size.width; x++) {
      const column = width - 1 - (y + width / 4);
      const row = height - 1 - (x + height / 4);
      const from = (row * width + column) * 4;
      placed.push(...Array.from(data).slice(from, from + 4));
    }
  }
  return { ...size, data: placed };
}

test.each(EFFECTS)(
  '%s is saved as it is meant to be, also of a turned, mirrored and cropped picture',
  async (_, effects) => {
    // The effects are worked out for the whole upright picture, and the result is placed
    // afterwards. A vignette, for example, belongs to the whole picture and not to the part cut
    // out of it.
    const data = adjustPixels(picture, getImageEffectsUniforms(effects));
    const expected = { ...picture, data };
    expect(farthest(await save({ effects }), expected)).toBeLessThanOrEqual(4);
    expect(farthest(await save({ effects, ...PLACED }), place(expected))).toBeLessThanOrEqual(4);
  },
);

test('what is seen is what is saved', async () => {
  const effects = adjusted({ exposure: 30, definition: 80, sharpness: 50 }, 'dramatic');
  await editor.page.evaluate(`
    edited = openEditor(${JSON.stringify(url)});
    edited.session.commitSnapshot({ ...createEditSnapshot(), effects: ${JSON.stringify(effects)} });
  `);
  const preview = () =>
    editor.page.evaluate<string>(`(() => {
      const { previewCanvas } = edited.view.getState();
      const canvas = document.createElement('canvas');
      Object.assign(canvas, { width: previewCanvas.width, height: previewCanvas.height });
      canvas.getContext('2d').drawImage(previewCanvas, 0, 0);
      return canvas.toDataURL();
    })()`);
  const shownSize = () =>
    editor.page.evaluate<{ width: number; height: number }>('edited.view.getState().displaySize');
  // Waits until the effects are in the preview. It also shows that they change the picture
  // clearly, so that the likeness below means something.
  await expect
    .poll(async () => farthest(await readPng(await preview()), picture))
    .toBeGreaterThan(30);
  // Saved at the size at which this editor shows the picture, not at the 48 by 32 that save takes
  // by itself.
  const saved = await save({ effects }, await shownSize());
  // Closer than the 4 allowed above, since here the editor has drawn both.
  await expect
    .poll(async () => farthest(await readPng(await preview()), saved))
    .toBeLessThanOrEqual(1);
});
