import sharp from 'sharp';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { createDefaultImageEffectsState, IMAGE_FILTERS } from '../shared/image-edit-effects.ts';
import type { EditSnapshot } from '../src/editor/model/snapshot.ts';
import { launchBrowser } from './kit/browser.ts';
import { openEditorPage, pixelAt, readPng, savedCrop } from './kit/editor-page.ts';

const editor = await openEditorPage();
afterAll(editor.close);

const RED = [220, 40, 40, 255];
const BLUE = [40, 60, 200, 255];
/** Red to the left, blue to the right. */
async function halves(width: number, height: number) {
  const raw = { width: 2, height: 1, channels: 4 } as const;
  const picture = sharp(Uint8Array.from([...RED, ...BLUE]), { raw });
  const file = await picture
    .resize(width, height, { fit: 'fill', kernel: 'nearest' })
    .png()
    .toBuffer();
  return `data:image/png;base64,${file.toString('base64')}`;
}
const SMALL = { width: 60, height: 40 };
const small = await halves(60, 40);

const line = (id: string, y: number, color: string) => ({
  id,
  kind: 'stroke',
  brush: 'ink',
  color,
  size: 0.1,
  smoothing: 0,
  velocityResponse: 0,
  points: [0.1, 0.4].map((x) => ({ x, y, time: 0, pressure: 0.5, width: 0.1 })),
});

const cropped = (aspect: string, rect = {}, cornerRadius = 0): Partial<EditSnapshot> => ({
  crops: [{ id: 'one', aspect, cornerRadius, rect: { x: 0, y: 0, width: 1, height: 1, ...rect } }],
});

test.each([
  ['a small picture as it is', [1200, 800], {}, [1200, 800]],
  ['a long one smaller', [9000, 900], {}, [8192, 819]],
  ['a turned one', [9000, 900], { rotation: 90 }, [819, 8192]],
  [
    'whole multiples of a ratio',
    [3000, 1700],
    cropped('16:9', { height: 1687.5 / 1700 }),
    [2992, 1683],
  ],
  ['all of them', [1600, 900], cropped('4:5', { width: 0.45 }), [720, 900]],
  ['a line where nothing is left', [60, 40], cropped('free', { width: 0 }), [1, 40]],
] as const)('saves %s', async (_, [width, height], edit, size) => {
  const url = width === 60 ? small : await halves(width, height);
  const saved = await savedCrop(editor.page, url, edit, { width, height });
  expect([saved.width, saved.height]).toEqual(size);
});

test('rounded corners and erased places let through what lies behind, and drawings stay on them', async () => {
  const saved = await savedCrop(
    editor.page,
    small,
    {
      ...cropped('free', {}, 0.5),
      flipHorizontal: true,
      pixelEraseStrokes: [line('a', 0.4, '#000'), line('b', 0.7, '#000')],
      doodleObjects: [line('c', 0.7, '#0f0')],
    },
    SMALL,
  );
  expect(pixelAt(saved, 0.01, 0.01)[3]).toBe(0);
  const alphas = Array.from(saved.data).filter((_, index) => index % 4 === 3);
  const isSmooth = (alpha: number) => alpha > 0 && alpha < 255;
  expect(alphas.filter(isSmooth).length).toBeGreaterThan(20);
  expect(pixelAt(saved, 0.75, 0.4)[3]).toBe(0);
  expect(pixelAt(saved, 0.75, 0.7)).toEqual([0, 255, 0, 255]);
  expect(pixelAt(saved, 0.75, 0.2)).toEqual(RED);
  expect(pixelAt(saved, 0.25, 0.4)).toEqual(BLUE);
});

test('a straightened picture fills its frame', async () => {
  for (const straighten of [-45, 7.3, 45]) {
    const { data } = await savedCrop(editor.page, small, { straighten }, SMALL);
    expect(Array.from(data).filter((value, i) => i % 4 === 3 && value < 255)).toEqual([]);
  }
});

test('each look is offered on a small square', async () => {
  const entries = IMAGE_FILTERS.map(({ id }) => ({
    id,
    state: { ...createDefaultImageEffectsState(), activeFilter: id },
  }));
  const thumbnails = await editor.page.evaluate<Record<string, string>>(
    `renderFilterThumbnails(${JSON.stringify(small)}, ${JSON.stringify(entries)})`,
  );
  expect(Object.keys(thumbnails)).toEqual(IMAGE_FILTERS.map(({ id }) => id));
  const original = await readPng(thumbnails.original!);
  expect([original.width, original.height, ...pixelAt(original, 0.1, 0.5)]).toEqual([
    88,
    88,
    ...RED,
  ]);
  const [red, green, blue] = pixelAt(await readPng(thumbnails.noir!), 0.1, 0.5);
  expect([green, blue]).toEqual([red, red]);
});

test('what the window shows can be saved, be it a drawing or half a photograph', async () => {
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="40"><rect width="60" height="40" fill="rgb(220,40,40)"/></svg>';
  const photo = await sharp({
    create: { width: 600, height: 400, channels: 3, background: '#dc2828' },
  })
    .jpeg()
    .toBuffer();
  for (const [type, file] of [
    ['svg+xml', Buffer.from(drawing)],
    ['jpeg', photo.subarray(0, photo.length * 0.7)],
  ] as const) {
    const url = `data:image/${type};base64,${file.toString('base64')}`;
    const saved = await savedCrop(editor.page, url, {}, SMALL);
    const [red = 0, green = 0] = pixelAt(saved, 0.1, 0.1);
    expect([red > 200, green < 60]).toEqual([true, true]);
  }
});

test('a picture that can not be read says so', async () => {
  const broken = savedCrop(editor.page, 'data:image/png;base64,AAAA', {}, SMALL);
  await expect(broken).rejects.toThrow('Could not load the image for editing.');
});

test('a crash of the graphics costs no edit', async () => {
  // There, drawings live in the memory of the graphics as well, as on most machines.
  const browser = await launchBrowser(['--enable-gpu-rasterization', '--ignore-gpu-blocklist']);
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.goto(editor.page.url());
  await page.evaluate(`
    edited = openEditor(${JSON.stringify(small)});
    edited.session.commitSnapshot({
      ...createEditSnapshot(),
      effects: ${JSON.stringify({ ...createDefaultImageEffectsState(), activeFilter: 'noir' })},
      doodleObjects: ${JSON.stringify([line('a', 0.2, '#f00'), line('b', 0.8, '#00f')])},
    });
  `);
  const drawn = () =>
    page.evaluate<boolean[][]>(`(() => {
      const { surface } = doodlesOf(edited).getState();
      const context = new OffscreenCanvas(10, 10).getContext('2d', { willReadFrequently: true });
      context.drawImage(surface, 0, 0, 10, 10);
      return [2, 8].map((y) => [...context.getImageData(2, y, 1, 1).data].map((v) => v > 100));
    })()`);
  const LINES = [
    [true, false, false, true],
    [false, false, true, true],
  ];
  await expect.poll(drawn).toEqual(LINES);
  await page.evaluate(`isGrey = () => {
    const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
    context.drawImage(edited.view.getState().previewCanvas, 0, 0, 1, 1);
    const [red, green, blue, alpha] = context.getImageData(0, 0, 1, 1).data;
    return alpha === 255 && red === green && green === blue;
  }`);
  const isGrey = () => page.evaluate<boolean>('isGrey()');
  // Without a graphics processor, preparing the first picture takes long.
  await expect.poll(isGrey, { timeout: 60_000 }).toBe(true);
  // The picture is gone only until it is drawn again.
  const isLost = page.evaluate(`new Promise((done) => {
    const look = () => (isGrey() ? requestAnimationFrame(look) : done());
    look();
  })`);
  const devTools = await browser.newBrowserCDPSession();
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
  process.kill(processInfo.find(({ type }) => type === 'GPU')!.id, 'SIGKILL');
  await isLost;
  await expect.poll(isGrey).toBe(true);
  await expect.poll(drawn).toEqual(LINES);
  expect(await page.evaluate('edited.session.store.getState().error')).toBe('');
});
