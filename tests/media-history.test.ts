/*
 * Tries the panels for assets and history, the viewer and the cards on one shared canvas, by mouse
 * and by keyboard. Library content is either written straight to disk or made through the
 * application, and the tests then follow it onto the canvas and out of the library again. The
 * order matters: several tests go on with the assets, the selected clip or the pictures that an
 * earlier one left, while others begin with a new canvas.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveAssetHistoryFromFile } from '../server/services/library/asset-history-store.ts';
import { mediaFoldersOf } from '../server/services/library/library-dir.ts';
import { film, record } from '../server/testing/media-samples.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import type { NodePatch } from '../shared/workflow-node.ts';
import { manyPictures } from './fixtures/canvases.ts';
import { drawPictures } from './fixtures/draw-pictures.ts';
import { clipPath, picturePath, soundPath } from './fixtures/pictures.ts';
import { addCard } from './kit/add-card.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true });
const { find } = running;

test('more assets than their panel has room for lie in rows, not over one another', async () => {
  const assets = Array.from({ length: 20 }, (_, index) => ({ id: `${index}`, name: `${index}` }));
  const folder = join(running.profile.libraryDir, 'assets');
  // Writes the list past the application, before the panel is opened for the first time in this
  // file.
  writeFileSync(join(folder, 'assets.json'), JSON.stringify(assets));
  await find('toolbar-asset-library').click();
  const cards = find('asset-library-card');
  await expect.poll(() => cards.count()).toBe(20);
  // The fifth card has to begin below the lower edge of the first. That holds with four or fewer
  // cards in a row, and fails when rows overlap.
  const [first, below] = await Promise.all([0, 4].map((at) => cards.nth(at).boundingBox()));
  expect(below!.y).toBeGreaterThan(first!.y + first!.height);
  await find('asset-library-close').click();
  await find('asset-library-panel').waitFor({ state: 'detached' });
});

test('whoever says yes twice deletes one asset, and places none', async () => {
  const { keyboard, mouse } = running.application.window;
  const cards = find('asset-library-card');
  await find('toolbar-asset-library').click();
  await cards.first().hover();
  await find('asset-delete').first().click();
  await find('asset-delete-confirm').click();
  // One of the 20 assets of the test before is gone. The position under the mouse now belongs to
  // its neighbour.
  await expect.poll(() => cards.count()).toBe(19);
  // The second click of a double click meets the next asset, which has moved there.
  await mouse.down({ clickCount: 2 });
  // A press with `clickCount: 2` is the second half of a double click. The counts below show that
  // it neither deletes nor places anything.
  await mouse.up({ clickCount: 2 });

  await find('asset-delete').first().press('Enter');
  await find('asset-delete-confirm').press('Enter');
  await expect.poll(() => cards.count()).toBe(18);
  // The same slip by keyboard: the second Enter goes to whatever has the focus after the deletion.
  // The question it may open is then cancelled, and 18 assets remain.
  await keyboard.press('Enter');
  await find('asset-delete-cancel').press('Enter');
  expect(await cards.count()).toBe(18);
  await find('asset-library-close').click();
  // A click on an asset could also have placed it, so the canvas is counted as well.
  expect(await find('canvas-node').count()).toBe(0);
});

test('what the library holds is looked through, brought back onto the canvas and deleted', async () => {
  const folders = mediaFoldersOf(running.profile.libraryDir);
  const folder = temporaryFolder('media-history');
  await drawPictures(folder, manyPictures(20));
  // The saves run one after another, because the history shows the newest first and the prompts
  // are numbered in that order. Run together, `Lake 20` might not come out on top.
  for (const [index, name] of readdirSync(join(folder, 'images')).entries()) {
    await saveAssetHistoryFromFile({
      ...folders,
      type: 'images',
      mimeType: 'image/png',
      prompt: `Lake ${index + 1}`,
      filePath: join(folder, 'images', name),
    });
  }
  // The one video among the pictures. It gives the second tab its count of 1 and, once deleted,
  // its empty state.
  record(...film('teal', 2), join(folder, 'boat.mp4'));
  await saveAssetHistoryFromFile({
    ...folders,
    type: 'videos',
    mimeType: 'video/mp4',
    prompt: 'Boat',
    filePath: join(folder, 'boat.mp4'),
  });

  await find('toolbar-history').click();
  await find('history-tab-images').getByText('Images (20)').waitFor();
  const items = find('history-item');
  // The count is polled after scrolling to the end, so it also holds when the panel adds its later
  // items as they are reached.
  await items.last().scrollIntoViewIfNeeded();
  await expect.poll(() => items.count()).toBe(20);
  await expect.poll(() => items.first().getAttribute('aria-label')).toBe('Lake 20');

  // By keys one row down and one picture on, past the buttons between them.
  const { keyboard } = running.application.window;
  await items.first().focus();
  await keyboard.press('ArrowDown');
  await keyboard.press('ArrowRight');
  const focused = running.application.window.locator('[data-testid="history-item"]:focus');
  // The first item is `Lake 20`. One row down is three items on, one to the right makes four, and
  // 20 - 4 = 16. Another number of columns changes this name.
  await expect.poll(() => focused.getAttribute('aria-label')).toBe('Lake 16');

  await items.last().click();
  await find('history-panel').waitFor({ state: 'detached' });
  const card = find('canvas-node');
  await expect
    .poll(() => card.locator('img').first().getAttribute('src'))
    .toContain('/library/images/');
  // Nobody generated it, so nothing offers to do that again.
  await card.getByAltText('Uploaded').waitFor();

  await card.locator('img').first().dblclick();
  await find('media-viewer').getByAltText('Fullscreen preview').waitFor();
  // `=` shares a key with `+` and counts as one. Three steps in and one out leave two, which takes
  // 100% to 120%.
  for (const key of ['+', '+', '=', '-']) await keyboard.press(key);
  await find('media-viewer').getByText('120%').waitFor();
  await keyboard.press('Escape');
  await find('media-viewer').waitFor({ state: 'detached' });
  // The double click and the keys for the viewer must not have added or removed a card.
  await expect.poll(() => card.count()).toBe(1);

  await keyboard.press('Escape');
  await find('toolbar-history').click();
  const place = { x: 1150, y: 300 };
  await items.first().dragTo(find('canvas-background'), { targetPosition: place });
  await expect.poll(() => card.count()).toBe(2);
  // Measures from the middle of the picture to the point of the drop, so the card has to be
  // centred there. An error of 2 pixels each way gives about 2.8 and passes; 3 each way gives
  // about 4.2 and fails.
  const distance = async () => {
    const { x, y, width, height } = (await card.last().locator('img').first().boundingBox())!;
    return Math.hypot(x + width / 2 - place.x, y + height / 2 - place.y);
  };
  await expect.poll(distance).toBeLessThan(3);
  // The first item is the picture that was just dropped, so the last card loses its file. The
  // other card came from the end of the list and keeps its own, hence a single lost picture.
  await items.first().hover();
  await find('history-delete').first().click();
  await find('history-delete-confirm').click();
  await card.last().getByText('This picture is missing from the library').waitFor();
  expect(await find('node-picture-lost').count()).toBe(1);

  await find('history-tab-videos').click();
  await find('history-tab-videos').getByText('Videos (1)').waitFor();
  await items.hover();
  await find('history-delete').click();
  await find('history-delete-confirm').click();
  await find('history-items').getByText('No videos found').waitFor();
  // The deleted item had the focus or was next to it. The panel itself takes it over, so that keys
  // still reach it.
  await running.application.window.locator('[data-testid="history-panel"]:focus').waitFor();
  // Names that begin with a dot are left out. Apart from those, the deletion has to empty the
  // folder and not just the list.
  expect(readdirSync(folders.videosDir).filter((name) => !name.startsWith('.'))).toEqual([]);
  const position = { x: 1300, y: 800 };
  // The middle button leaves the panel open, and the same place clicked with the left one closes
  // it. `data-leaving` is checked because a closing panel stays in the document for a while.
  await find('canvas-background').click({ button: 'middle', position });
  await expect.poll(() => find('history-panel').getAttribute('data-leaving')).toBeNull();
  await find('canvas-background').click({ position });
  await find('history-panel').waitFor({ state: 'detached' });
});

test('a clip plays in the viewer alone, muted like the others, and the card shows what was seen last', async () => {
  const { window } = running.application;
  await openNewCanvas(window);
  const resultUrls = ['lake', 'boat', 'rain'].map((name) => clipPath(name, 640, 360));
  const [resultUrl] = resultUrls;
  await pasteNodes(
    running,
    makeNode('clips', 'Video', { status: 'success', resultUrl, resultUrls, carouselIndex: 0 }),
  );
  await find('topbar-settings').click();
  // Set before the viewer opens, since the clip there is expected to start muted like those on the
  // cards.
  await find('topbar-audio-mute-videos').click();
  await window.keyboard.press('Escape');
  const clip = find('canvas-node').getByTestId('node-clip');
  // The 90 milliseconds lie between pressing and releasing, which makes the clicks as slow as
  // those of a hand.
  await clip.dblclick({ position: { x: 60, y: 60 }, delay: 90 });
  const viewer = find('media-viewer').locator('video');
  type Clip = { paused: boolean; muted: boolean };
  const stateOf = (video: typeof viewer) =>
    video.evaluate(({ paused, muted }: Clip) => ({ paused, muted }));
  await expect.poll(() => stateOf(viewer)).toEqual({ paused: false, muted: true });
  // Gives the player on the card time to start by mistake. A check right away could pass before
  // that happens.
  await window.waitForTimeout(300);
  expect(await stateOf(clip.locator('video'))).toMatchObject({ paused: true });
  await find('media-viewer-next').click();
  await window.keyboard.press('Escape');
  await find('media-viewer').waitFor({ state: 'detached' });
  // The card opened at its first of three clips, and one step in the viewer has moved it to the
  // second, which the card keeps after closing.
  await find('node-result-counter').getByText('2 / 3').waitFor();
  expect(await stateOf(clip.locator('video'))).toMatchObject({ paused: true });
});

test('a double click on the selected clip opens the viewer alone, whose keys go on after a press on its player', async () => {
  const { window } = running.application;
  const clip = find('canvas-node').getByTestId('node-clip');
  // Goes on with the card of the test before, still selected and therefore shown with the player's
  // own controls.
  await clip.locator('video[controls]').waitFor();
  await clip.dblclick({ position: { x: 60, y: 60 }, delay: 90 });
  const viewer = find('media-viewer').locator('video');
  const isPaused = () => viewer.evaluate(({ paused }: { paused: boolean }) => paused);
  await expect.poll(isPaused).toBe(false);
  await window.waitForTimeout(300);
  // A browser's player may answer a double click with its own full screen. No element may be in
  // that state here.
  expect(await window.evaluate('document.fullscreenElement?.tagName')).toBeUndefined();
  await window.keyboard.press('Space');
  await expect.poll(isPaused).toBe(true);
  const { width, height } = (await viewer.boundingBox())!;
  const isMuted = () => viewer.evaluate(({ muted }: { muted: boolean }) => muted);
  // The state before the press is remembered, so the check holds whether the sound began on or
  // off.
  const before = await isMuted();
  // The player's button for the sound.
  await viewer.click({ position: { x: width - 62, y: height - 46 } });
  await expect.poll(isMuted).toBe(!before);
  await window.keyboard.press('ArrowRight');
  // The viewer opened at the second clip, where the card was left. The arrow key still works
  // although the press went to the player, and the next clip takes over the choice of sound.
  await find('media-viewer').getByText('3 / 3').waitFor();
  expect(await isMuted()).toBe(!before);
  await window.keyboard.press('Escape');
  await find('media-viewer').waitFor({ state: 'detached' });
});

test('a sound goes on while a picture is looked at', async () => {
  const { window } = running.application;
  await openNewCanvas(window);
  await pasteNodes(
    running,
    makeNode('rain', 'Audio', { status: 'success', resultUrl: soundPath('rain') }),
    makeNode('lake', 'Image', {
      status: 'success',
      resultUrl: picturePath('lake', 640, 360),
      x: 600,
    }),
  );
  const [rain, lake] = [find('canvas-node').first(), find('canvas-node').last()];
  await rain.click({ position: { x: 60, y: 90 } });
  const sound = rain.locator('audio');
  // Repeats the sound, which could otherwise end by itself and look as if the viewer had stopped
  // it.
  await sound.evaluate((media: { loop?: boolean }) => {
    media.loop = true;
  });
  // Starts the sound of the card that was clicked. It is checked with the viewer open and again
  // after it has closed.
  await window.keyboard.press('Space');
  await lake.dblclick({ position: { x: 60, y: 60 } });
  await find('media-viewer').waitFor();
  const isPaused = () => sound.evaluate(({ paused }: { paused: boolean }) => paused);
  expect(await isPaused()).toBe(false);
  await window.keyboard.press('Escape');
  await find('media-viewer').waitFor({ state: 'detached' });
  expect(await isPaused()).toBe(false);
});

test('looking through several cards leaves each at the take that was chosen for it', async () => {
  const { window } = running.application;
  await openNewCanvas(window);
  // Two takes on each of two cards make the four entries the viewer counts.
  const resultUrls = ['lake', 'boat'].map((name) => clipPath(name, 640, 360));
  const takes: NodePatch = { status: 'success', resultUrl: resultUrls[0], resultUrls };
  await pasteNodes(
    running,
    makeNode('a', 'Video', takes),
    makeNode('b', 'Video', { ...takes, x: 600 }),
  );
  await window.keyboard.press('Control+a');
  await find('canvas-node').first().click({ button: 'right' });
  await find('context-menu-item-view-full-screen').click();
  await find('media-viewer').getByText('1 / 4').waitFor();
  await window.keyboard.press('ArrowRight');
  await find('media-viewer').getByText('2 / 4').waitFor();
  await window.keyboard.press('Escape');
  await find('media-viewer').waitFor({ state: 'detached' });
  await find('canvas-node').first().hover();
  // The viewer stood at the second entry when it closed, yet the card is still at its first take.
  // With one card alone, the test above expects the opposite.
  await find('node-result-counter').first().getByText('1 / 2').waitFor();
});

test('whoever deletes a picture hears that a card has it', async () => {
  await running.application.window.keyboard.press('Control+a');
  // Empties the canvas, because the question below counts the cards that show the picture and
  // expects one.
  await running.application.window.keyboard.press('Delete');
  await expect.poll(() => find('canvas-node').count()).toBe(0);
  await addCard(running.application.window, { x: 900, y: 200, prompt: 'A fox' });
  await find('node-generate-button').click();
  await find('canvas-node').getByAltText('Generated').waitFor();
  await find('toolbar-history').click();
  await find('history-tab-images').click();
  // The picture made a moment ago is the newest and comes first.
  await find('history-item').first().hover();
  await find('history-delete').first().click();
  await find('history-delete-question').getByText('1 node shows it on this canvas').waitFor();
  await find('history-delete-question').getByText('projects and blueprints').waitFor();
  // Cancelled, so the picture stays in the library and on its card.
  await find('history-delete-cancel').click();
});

test('a picture from the history says that the next one is made without its photo, whatever became of that', async () => {
  const { window } = running.application;
  await openNewCanvas(window);
  // `count` is the number of generated pictures on the whole canvas, not of this call: 1 after the
  // first and 2 after the second.
  const generate = async (prompt: string, count: number) => {
    await find('node-prompt-input').fill(prompt);
    await find('node-generate-button').click();
    await expect.poll(() => find('canvas-node').getByAltText('Generated').count()).toBe(count);
  };
  await addCard(running.application.window, { x: 900, y: 200 });
  await generate('A bridge', 1);
  // The new card hangs on the first one, which makes the bridge the one picture that the second is
  // made from.
  await find('node-connector-right').click();
  await window.getByRole('menuitem', { name: 'Image node' }).click();
  await generate('The bridge at night', 2);

  await openNewCanvas(window);
  // The panel may still be open from before, and its button would then close it.
  if (!(await find('history-item').count())) await find('toolbar-history').click();
  await find('history-tab-images').click();
  await find('history-item').first().click();
  await find('canvas-node').waitFor();
  // The picture has come back without the card it was made from. The note tells that the next one
  // will do without it.
  await window.getByText('This picture was made from one other. The next gets none.').waitFor();
});
