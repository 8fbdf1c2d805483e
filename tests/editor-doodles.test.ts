/*
 * Drives the image editor's doodle tools in one browser page and checks what comes of it. Tests
 * begin with openEditor, which puts a new editor around the same striped photo into window.editor;
 * drags, keys and button presses then change it. Results are read back in two ways: as counts and
 * objects from the editor's state, or by comparing a screenshot with the saved picture pixel by
 * pixel. Because the tests share the page and that global, they have to run one after another.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DoodleObject, DoodleStroke, DoodleText } from '../src/editor/model/doodles.ts';
import { openEditorPage } from './kit/editor-page.ts';

const { page, close } = await openEditorPage({
  viewport: { width: 1440, height: 900 },
  reducedMotion: 'reduce',
  hasTouch: true,
});
afterAll(close);
let photo: string;

beforeAll(async () => {
  // Twelve stripes of 49 fill the height of 588. They get shorter downwards, from 882 to 222, and
  // change their hue, so that a picture wrongly mirrored or turned can't look like the right one.
  const rows = Array.from({ length: 12 }, (_, row) => {
    const color = `hsl(${row * 30} 40% 55%)`;
    return `<rect x="0" y="${row * 49}" width="${882 - 60 * row}" height="49" fill="${color}"/>`;
  });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="882" height="588">${rows.join('')}</svg>`;
  // The background fills what the shorter stripes leave free, so the photo is opaque everywhere.
  const png = await sharp(Buffer.from(svg)).flatten({ background: '#657' }).png().toBuffer();
  photo = `data:image/png;base64,${png.toString('base64')}`;
});

const find = (name: string) => page.getByTestId(`image-edit-${name}`);
/**
 * The clicks are chained: one begins when the one before is done, and a failed click keeps the
 * later ones from happening.
 */
const press = (...names: string[]) =>
  names.reduce((before, name) => before.then(() => find(name).click()), Promise.resolve());
const tool = (name: string) => press(`doodle-accessory-${name}`);

async function openEditor() {
  // With void nothing is handed back, as the editor itself can't usefully be sent from the page to
  // the test.
  await page.evaluate(`void (window.editor = openEditor(${JSON.stringify(photo)}))`);
  await press('tool-doodle');
  await page.waitForFunction('editor.view.getState().renderCount > 0');
}

type Place = readonly [x: number, y: number];

/** In parts of what is seen of the picture. */
async function drag(...[first, ...others]: Place[]) {
  // Measured anew for every drag, since zooming, cropping and turning change the box. In a box 800
  // wide that begins at 100, an x of 0.5 is 500 on the screen.
  const box = await find('canvas').boundingBox();
  if (!box) throw new Error('The picture is not there');
  const at = ([x, y]: Place) => [box.x + x * box.width, box.y + y * box.height] as const;
  await page.mouse.move(...at(first as Place));
  await page.mouse.down();
  // Six moves lead to each further place. With a single place there are none, and the drag is a
  // plain click.
  for (const place of others) await page.mouse.move(...at(place), { steps: 6 });
  await page.mouse.up();
}

/**
 * A missing attribute is null, and so counts as 0.
 */
const count = async (what: string) =>
  Number(await find('drawing-canvas').getAttribute(`data-${what}-count`));

async function pixelsOf(picture: Buffer, width: number, height: number) {
  // Both pictures get the same backdrop and size and lose their alpha, so that equal offsets mean
  // equal places, with three bytes to a pixel.
  const image = sharp(picture).flatten({ background: '#0b0b0c' }).resize(width, height);
  return image.removeAlpha().raw().toBuffer();
}

/** How many pixels are clearly unlike all that lie there, and next to there, in the saved picture. */
async function differenceWhenSaved() {
  // Whatever follows the pointer would otherwise be in the screenshot, over the picture.
  await page.mouse.move(5, 5);
  const box = await find('canvas').boundingBox();
  if (!box) throw new Error('The picture is not there');
  // Sharp needs whole numbers, and the two buffers must be equally long to be compared.
  const [width, height] = [Math.round(box.width), Math.round(box.height)];
  // The squares behind its transparent parts are no part of it.
  const style = '* { --see-through: none !important }';
  const screenshot = await page.screenshot({ clip: { ...box, width, height }, style });
  // Saves what the editor holds now, at the size at which it is shown. The answer is a data URL,
  // of which the part after the comma is decoded below.
  const url = await page.evaluate<string>(`(() => {
    const { imageUrl, snapshot } = editor.session.store.getState();
    const { displaySize: shownSize } = editor.view.getState();
    return renderEditedCrop({ imageUrl, snapshot, shownSize });
  })()`);
  const file = Buffer.from(url.split(',')[1] ?? '', 'base64');
  const [seen, saved] = [
    await pixelsOf(screenshot, width, height),
    await pixelsOf(file, width, height),
  ];
  // Both arguments are offsets in bytes. Before the beginning or after the end there is no value,
  // which becomes NaN, and a comparison with NaN is false: such a neighbour is unlike.
  const isLike = (at: number, other: number) =>
    [0, 1, 2].every((part) => Math.abs(Number(seen[at + part]) - Number(saved[other + part])) < 48);
  // The pixel itself and its eight neighbours, counted in pixels; the loop below multiplies them
  // by three. An edge that is off by one pixel is thus no difference.
  const around = [0, -1, 1, -width, width, -width - 1, -width + 1, width - 1, width + 1];
  let different = 0;
  for (let at = 0; at < seen.length; at += 3) {
    if (!around.some((step) => isLike(at, at + 3 * step))) different++;
  }
  return different;
}

/**
 * Goes down and up again. A vertical line at x 0.35 meets the first leg alone, at y 0.45, which
 * the tests of the erasers rely on.
 */
const HOOK: Place[] = [
  [0.2, 0.2],
  [0.5, 0.7],
  [0.8, 0.3],
];

async function write(place: Place, text: string) {
  await tool('text');
  // A single place makes this a click, which begins a text there; Enter below keeps it.
  await drag(place);
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

async function drawAndWrite() {
  await drag(...HOOK);
  await tool('text');
  await press('doodle-text-size-extra-large');
  await write([0.3, 0.3], 'Lake');
  // A text just written is selected, and the frame around it would be in the screenshot but not in
  // the saved picture.
  await tool('ink');
}

test.each<[string, () => Promise<void>]>([
  ['ink', () => drag(...HOOK)],
  [
    'a smooth pen',
    async () => {
      await tool('smooth');
      await page.getByRole('button', { name: 'Red doodle color' }).click();
      await drag(...HOOK);
    },
  ],
  [
    'a stroke with a gap',
    async () => {
      await drag(...HOOK);
      await tool('point-eraser');
      // Straight down through the first leg of the hook, which leaves a piece on either side.
      await drag([0.35, 0.1], [0.35, 0.9]);
      expect(await count('stroke')).toBe(2);
    },
  ],
  [
    'a text on the right',
    async () => {
      await write([0.6, 0.6], 'Lantern lake');
      await press('doodle-text-align-right', 'doodle-text-size-large');
      await tool('ink');
    },
  ],
  [
    'what was turned and made larger',
    async () => {
      await drawAndWrite();
      await tool('select');
      // Drawn around everything: the hook lies between 0.2 and 0.8, and the text begins at 0.3.
      await drag([0.1, 0.1], [0.9, 0.1], [0.9, 0.9], [0.1, 0.9]);
      await page.getByTestId('image-edit-doodle-selection-rotate-top-left').focus();
      await page.keyboard.press('Shift+ArrowRight');
      await tool('ink');
    },
  ],
  [
    'an erased part of the picture',
    async () => {
      await drag([0.2, 0.5], [0.8, 0.5]);
      // Switches the pixel eraser on in the state itself, so that the same drag that drew a hook
      // before now erases one.
      await page.evaluate(`
        editor.selectTool('remove-background');
        doodlesOf(editor).setState({ pixelEraser: { isOn: true, size: 20 } });
      `);
      await drag(...HOOK);
      expect(await count('pixel-erase')).toBe(1);
      // The eraser has crossed the line that was drawn first, at about 0.38 and 0.65, and yet that
      // stays one stroke: what is erased is kept apart from the doodles.
      expect(await count('stroke')).toBe(1);
    },
  ],
  [
    'a mirrored picture',
    async () => {
      // The picture is mirrored before anything is drawn, so places on the screen have to be
      // carried back through the mirroring.
      await press('tool-crop', 'flip-horizontal', 'tool-doodle');
      await drawAndWrite();
    },
  ],
  [
    'a picture on its side',
    async () => {
      await press('tool-crop', 'rotate-right', 'flip-vertical', 'tool-doodle');
      await drawAndWrite();
    },
  ],
  [
    'a straightened part of a picture',
    async () => {
      await press('tool-crop', 'crop-chip-0', 'aspect-1-1');
      await find('straighten').fill('12');
      await press('tool-doodle');
      await drawAndWrite();
    },
  ],
  [
    'an enlarged picture',
    async () => {
      for (let step = 0; step < 10; step++) await press('zoom-in');
      await drawAndWrite();
      // Drawn while enlarged, but compared at the normal size, where the whole picture is in view.
      await page.evaluate('editor.view.resetView()');
    },
  ],
])('%s is saved as it was seen', async (_, draw) => {
  await openEditor();
  await draw();
  // At another size the thin lines of letters come out a little lighter or darker.
  expect(await differenceWhenSaved()).toBeLessThan(200);
});

/**
 * What comes out of the page is a copy, so an object read earlier stays as it was and can be
 * compared with later ones.
 */
const objects = () =>
  page.evaluate<DoodleObject[]>('editor.session.store.getState().snapshot.doodleObjects');
const key = (...names: string[]) =>
  names.reduce((before, name) => before.then(() => page.keyboard.press(name)), Promise.resolve());

/** Where something lies on the screen, from parts of the picture. */
async function onScreen([x, y]: Place) {
  const box = await find('canvas').boundingBox();
  if (!box) throw new Error('The picture is not there');
  return { x: box.x + x * box.width, y: box.y + y * box.height };
}

test('a click that closes a menu draws nothing, a line is drawn at once', async () => {
  await openEditor();
  for (const menu of ['doodle-color-custom', 'save-options']) {
    await press(menu);
    // One place only: a press and a release without a move, while the menu is open.
    await drag([0.4, 0.4]);
    expect(await page.locator('[popover=auto]:popover-open').count()).toBe(0);
    expect(await count('stroke')).toBe(0);
  }
  // Here the menu is open as well, but the pointer moves on: the same press closes the menu and
  // begins the line.
  await press('doodle-color-custom');
  await drag(...HOOK);
  expect(await count('stroke')).toBe(1);
});

test('a pen draws by its pressure, and a finger draws until a second one moves the view', async () => {
  await openEditor();
  // Playwright's own mouse is no pen and has no pressure, so the events are sent through the
  // devtools protocol.
  const devtools = await page.context().newCDPSession(page);
  const pen = { button: 'left', buttons: 1, pointerType: 'pen', clickCount: 1 } as const;
  const [start, end] = [await onScreen([0.2, 0.2]), await onScreen([0.4, 0.2])];
  const penEvent = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', at = end, force = 1) =>
    devtools.send('Input.dispatchMouseEvent', { ...pen, ...at, type, force });
  await penEvent('mousePressed', start, 0.2);
  await penEvent('mouseMoved');
  await penEvent('mouseReleased');
  const [drawn] = (await objects()) as [DoodleStroke];
  // A force of 0.2 at the start and of 1 at the end. There are two points, so the release adds
  // none of its own.
  expect(drawn.points.map(({ pressure }) => Math.round(pressure * 10))).toEqual([2, 10]);

  // A finger's id is its place in the list, so a finger that stays down has to keep its position
  // from call to call. An empty list lifts them all.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number }[]) =>
    devtools.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: touchPoints.map((point, id) => ({ ...point, id }) as never),
    });
  await touch('touchStart', start);
  await touch('touchMove', end);
  await touch('touchEnd');
  await expect.poll(() => count('stroke')).toBe(2);

  await touch('touchStart', start);
  await touch('touchMove', end);
  // The stroke counts while the finger is still down, which is what the second finger then takes
  // back.
  await expect.poll(() => count('stroke')).toBe(3);
  // The first finger is still at the end and is named first, to keep the id 0; the new one comes
  // down at the start.
  await touch('touchStart', end, start);
  await expect.poll(() => count('stroke')).toBe(2);
  // The fingers move 80 pixels further apart, which enlarges the view.
  await touch('touchMove', { ...end, x: end.x + 80 }, start);
  await touch('touchEnd');
  expect(await page.evaluate('editor.view.getState().zoomPercent')).toBeGreaterThan(100);
  // Two steps take away the pen's stroke and the first finger's: the stroke that was broken off
  // has left no step behind.
  await press('undo', 'undo');
  expect(await count('stroke')).toBe(0);
});

test('a text is written, moved, changed and deleted by keys alone, each a step to undo', async () => {
  await openEditor();
  await find('doodle-accessory-text').focus();
  await key('Enter');
  await find('drawing-canvas').focus();
  await key('Enter');
  await page.keyboard.type('Lantern');
  await key('Shift+Enter');
  await page.keyboard.type('lake');
  await key('Enter');
  const [written] = (await objects()) as [DoodleText];
  expect(written.text).toBe('Lantern\nlake');

  // The keys below go to whatever has the focus, so they must wait until the canvas has it back
  // from the text.
  await expect.poll(() => page.evaluate('document.activeElement.tagName')).toBe('CANVAS');
  // Pressed twice without being let go, as a held key repeats itself. Both moves together are one
  // step to undo.
  await page.keyboard.down('ArrowRight');
  await page.keyboard.down('ArrowRight');
  await page.keyboard.up('ArrowRight');
  const [moved] = (await objects()) as [DoodleText];
  // Each press moves the text by one pixel of the photo, which is 882 wide; x is a part of that
  // width.
  expect(moved.x - written.x).toBeCloseTo(2 / 882, 4);

  await key('Enter', 'Control+a');
  await page.keyboard.type('Lake');
  await key('Enter');
  expect(await objects()).toMatchObject([{ id: written.id, text: 'Lake' }]);
  await expect.poll(() => page.evaluate('document.activeElement.tagName')).toBe('CANVAS');
  await key('Delete');
  expect(await objects()).toEqual([]);
  // The first step brings the deleted text back, the second its old words, and what is left is the
  // text as it was moved.
  await key('Control+z', 'Control+z');
  expect(await objects()).toEqual([moved]);
  await key('Control+z');
  expect(await objects()).toEqual([written]);
  await key('Control+z');
  expect(await objects()).toEqual([]);

  // Nothing is selected any more, so Enter begins a new text instead of opening one.
  await key('Enter');
  await page.keyboard.type('Hill');
  await key('Enter');
  await expect.poll(() => count('selected')).toBe(1);
  await key('Escape');
  expect(await count('selected')).toBe(0);
});

test('a text takes on a colour while it is picked, in one step, and is written anew by a click', async () => {
  await openEditor();
  await write([0.3, 0.3], 'Lake');
  await page.getByRole('button', { name: 'Custom doodle color' }).click();
  const area = await page.getByLabel('Saturation and brightness').boundingBox();
  if (!area) throw new Error('There is no picker');
  await page.mouse.move(area.x + 20, area.y + 20);
  await page.mouse.down();
  // The pointer passes over several colours before it is let go, and yet a single undo below leads
  // back to the first one.
  await page.mouse.move(area.x + 200, area.y + 60, { steps: 5 });
  await page.mouse.up();
  const [colored] = (await objects()) as [DoodleText];
  expect(colored.color).not.toBe('#f59e0b');
  await key('Escape');
  await press('undo');
  expect(await objects()).toMatchObject([{ color: '#f59e0b' }]);

  // A click on the selected text, without dragging it, opens it for writing.
  await page.getByTestId('image-edit-doodle-selection-move-surface').click();
  await page.keyboard.type('Lantern');
  await press('doodle-text-size-large');
  // Escape drops the new size together with the new words, as both belong to the writing that was
  // broken off.
  await key('Escape');
  expect(await objects()).toMatchObject([{ text: 'Lake', size: 'medium' }]);
});

test('a title that was too large for the picture gets its frame back with its size', async () => {
  await openEditor();
  await write([0.1, 0.5], 'Our summer by the quiet lake');
  const [written] = (await objects()) as [DoodleText];
  await press('doodle-text-size-extra-large');
  // The text begins at 0.1, so 0.9 is all the width that is left up to the right edge.
  expect((await objects())[0]).toMatchObject({ width: 0.9 });
  await press('doodle-text-size-medium');
  // The frame must come from the words again: had the width of 0.9 been kept, it would now be too
  // wide for the smaller letters.
  const [{ width, height }] = (await objects()) as [DoodleText];
  expect([width, height]).toEqual(
    [written.width, written.height].map((side) => expect.closeTo(side)),
  );
});

test('a title keeps the wider frame that somebody has given it when its size changes', async () => {
  await openEditor();
  await write([0.1, 0.5], 'Lake');
  const grip = await find('doodle-selection-resize-bottom-right').boundingBox();
  if (!grip) throw new Error('The title is not selected');
  await page.keyboard.down('Shift');
  // Ten pixels into the grip, so that the press lands on it. The drag then goes 150 pixels
  // straight to the right.
  await page.mouse.move(grip.x + 10, grip.y + 10);
  await page.mouse.down();
  await page.mouse.move(grip.x + 160, grip.y + 10, { steps: 5 });
  await page.mouse.up();
  await page.keyboard.up('Shift');
  const [widened] = (await objects()) as [DoodleText];
  await press('doodle-text-size-large');
  // The frame grows as the letters do, from 28 to 40 when medium becomes large: a width of 0.35
  // would become 0.5.
  expect(await objects()).toMatchObject([{ width: expect.closeTo((widened.width * 40) / 28) }]);
});

test('whoever writes a text learns how to keep it, and past the edge of the picture how a new line begins', async () => {
  await openEditor();
  // Hands back the poll, so that a caller can wait for the hint to come or to go.
  const shows = (hint: string) => expect.poll(() => page.getByText(hint).first().isVisible());
  await tool('text');
  await drag([0.7, 0.3]);
  await page.keyboard.type('Lanterns');
  await shows('Enter keeps the text, Shift+Enter begins a new line, Escape drops it').toBe(true);
  // Four times 18 letters, from a start at 0.7, go far past the right edge.
  await page.keyboard.type(' on the quiet lake'.repeat(4));
  await shows('Shift+Enter begins a new line').toBe(true);
  await key('Enter');
  await shows('Shift+Enter begins a new line').toBe(false);
});

test('the vector eraser takes whole strokes, once it is lifted', async () => {
  await openEditor();
  await drag(...HOOK);
  await drag([0.1, 0.9], [0.9, 0.9]);
  await tool('vector-eraser');
  const { x, y } = await onScreen([0.35, 0.1]);
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Far enough to cross the hook at 0.45, but it has to end above the second line at 0.9.
  await page.mouse.move(x, y + 350, { steps: 4 });
  // What the eraser has touched is only marked so far; the strokes are still all there.
  await expect.poll(() => count('pending')).toBe(1);
  expect(await count('stroke')).toBe(2);
  await page.mouse.up();
  expect(await count('stroke')).toBe(1);
  await press('doodle-clear-all', 'doodle-clear-confirm');
  await expect.poll(() => count('object')).toBe(0);
  // The first step brings back what was cleared, the second the stroke that the eraser took.
  await press('undo', 'undo');
  expect(await count('stroke')).toBe(2);
});
