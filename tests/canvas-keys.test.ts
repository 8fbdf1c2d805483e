/*
 * Drives a canvas of 2,000 pictures by keyboard and checks where the focus, the selection, the
 * view and the nodes end up. One page is opened for the whole file and reset before each test, so
 * the tests share it but should not build on each other. Keys go in at the focused element;
 * results are read from the canvas state in the page, or by polling the focused element until it
 * is wholly in the window. The last test needs the shell's menu template too, so Electron is
 * replaced by a stub.
 */
import type { MenuItemConstructorOptions } from 'electron';
import { beforeEach, expect, test, vi } from 'vitest';
import { menuTemplate } from '../shell/menu.ts';
import type { CanvasAction } from '../src/canvas/actions/action.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { pressAtOnce } from './kit/press-at-once.ts';

// Vitest moves this call ahead of the imports, so the stub is in place before the menu module is
// loaded.
vi.mock('electron', () => ({ Menu: {} }));

declare const canvasActions: Record<string, CanvasAction>;

const opened = await openCanvas('canvas=pictures&view=40,60,0.6');
const { page, node, selected, view, press } = opened;
beforeEach(opened.reset);

/** The node whose card has the focus, once all of that card is in the window. */
const focusedCard = () =>
  page.evaluate<string>(`{
    const { dataset, ...card } = document.activeElement;
    const { left, top, right, bottom } = document.activeElement.getBoundingClientRect();
    const isInSight = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
    isInSight ? dataset.nodeId ?? dataset.testid : 'out of sight';
  }`);
/**
 * Polls, because the view may still be on its way: a focused card outside the window reads as 'out
 * of sight' until it has arrived. Elements without a node id go by their test id, such as
 * 'canvas-background'.
 */
const focusOn = (name: string) => expect.poll(focusedCard).toBe(name);

test('among 2,000 cards the keys reach any, and Delete takes the one they are at', async () => {
  await press('Tab');
  await focusOn('picture-0');
  // The second Tab goes on to picture-1. Three steps down then lead to picture-172, which is 171
  // further, or 57 cards a step.
  await press('Tab', 'Control+ArrowDown', 'Control+ArrowDown', 'Control+ArrowDown');
  await focusOn('picture-172');
  await press('Control+ArrowRight', 'Control+ArrowRight', 'Control+ArrowRight');
  await focusOn('picture-175');
  expect(await selected()).toEqual(['picture-175']);
  // Cards far from the view are not in the document, so a key has to be able to reach a card that
  // has no element yet.
  await expect.poll(() => page.getByTestId('canvas-node').count()).toBeLessThan(80);

  await press('Delete');
  expect([await node('picture-175'), await node('picture-0')]).toEqual([
    undefined,
    expect.anything(),
  ]);
  await focusOn('canvas-background');
  // This Delete comes with the focus on the background. Tab then goes on near the gap, at
  // picture-118, and does not start over at picture-0.
  await press('Delete', 'Tab');
  await focusOn('picture-118');
  await press('Control+z', 'Control+ArrowDown');
  await focusOn('picture-175');
});

test('no key is lost on the way to a card, and none after a paste reaches the original', async () => {
  // Escape gives up the card, so that the arrows move the view. Six long steps take picture-0 so
  // far out that its element is gone, which the next line waits for.
  await press('Tab', 'Escape', ...Array.from({ length: 6 }, () => 'Shift+ArrowDown'));
  await expect.poll(() => page.locator('[data-node-id="picture-0"]').count()).toBe(0);
  // Tab has to bring the card back into the document first. Enter and the letters come meanwhile,
  // and must still end up in its prompt.
  await pressAtOnce(page, 'Tab', 'Enter', 'o', 'w', 'l');
  expect((await node('picture-0'))?.prompt).toMatch(/owl$/);

  await press('Escape');
  await focusOn('picture-0');
  // Delete has to take the pasted copy, not picture-0. A lost Delete would leave 2,001 nodes, and
  // one that hit the original would still leave 2,000, hence both checks.
  await pressAtOnce(page, 'Control+c', 'Control+v', 'Delete');
  expect(await node('picture-0')).toBeDefined();
  expect(await page.evaluate(() => canvas.getState().nodes.length)).toBe(2000);
});

test('with the keys held down, all selected cards are duplicated each time', async () => {
  const count = () => page.evaluate(() => canvas.getState().nodes.length);
  await press('Tab', 'Control+Shift+ArrowRight');
  const before = await count();
  // Each round sends the key to whatever has the focus by then and yields for just one timer, as
  // the focus moves on to the new copies.
  await page.evaluate(`(async () => {
    for (let presses = 0; presses < 9; presses += 1) {
      const held = { key: 'd', code: 'KeyD', ctrlKey: true, bubbles: true, cancelable: true };
      document.activeElement.dispatchEvent(new KeyboardEvent('keydown', held));
      await new Promise((done) => setTimeout(done));
    }
  })()`);
  // Two cards are selected, so nine presses add 9 × 2 = 18. Were only the focused card copied, it
  // would be 9.
  expect(await count()).toBe(before + 18);
});

test('the focus goes along with what is duplicated, grouped, moved and taken back', async () => {
  await press('Tab', 'Control+d');
  const [copy = ''] = await selected();
  expect(copy).not.toMatch('picture');
  await focusOn(copy);
  await press('Control+z');
  await focusOn('canvas-background');

  await press('Tab', 'Control+Shift+ArrowRight', 'Control+Shift+ArrowRight');
  const three = ['picture-0', 'picture-1', 'picture-2'];
  expect(await selected()).toEqual(three);
  // Shift+F10 opens the menu and Enter takes its first entry, which groups the three cards here.
  await press('Shift+F10', 'Enter');
  await focusOn('picture-2');
  expect(await page.evaluate(() => canvas.getState().groups.map(({ nodeIds }) => nodeIds))).toEqual(
    [three],
  );

  const place = async () => {
    const { x, y } = (await node('picture-1'))!;
    return [x, y] as const;
  };
  const [x, y] = await place();
  await press('ArrowRight', 'Shift+ArrowRight', 'ArrowDown');
  // The steps are measured in the window and divided by the scale of 0.6. Down is 10 / 0.6; to the
  // right, 10 and 50 make 60 / 0.6 = 100.
  expect(await place()).toEqual([x + 100, y + 10 / 0.6]);
  // One undo takes back all three moves, as the next line expects the very first place.
  await press('Control+z');
  expect(await place()).toEqual([x, y]);
  await focusOn('picture-2');

  await press('Enter');
  await page.getByTestId('group-label').and(page.locator(':focus-visible')).waitFor();
  await press('Escape');
  // Read only after Escape, so that any move of the view up to here does not count. With nothing
  // selected, the arrow moves the view by 60 instead of a card.
  const { x: left, y: top } = await view();
  await press('ArrowRight');
  await focusOn('canvas-background');
  expect(await view()).toMatchObject({ x: left - 60, y: top });
});

test('a menu that is opened by keys begins at its first entry, wherever the pointer rests', async () => {
  const entry = () =>
    page.evaluate<string>('document.activeElement.closest("[role=menuitem]")?.dataset.testid');
  await press('Tab', 'Shift+F10');
  await expect.poll(entry).toBe('context-menu-item-edit');
  // The first opening only serves to measure where Delete appears. The pointer is put there while
  // the menu is closed, so the second opening comes up beneath it.
  const place = await page.getByTestId('context-menu-item-delete').boundingBox();
  const [x, y] = [place!.x + 20, place!.y + place!.height / 2];
  await press('Escape');
  await page.mouse.move(x, y);
  await press('Shift+F10');
  await expect.poll(entry).toBe('context-menu-item-edit');
  // The menu has appeared under the pointer, which gets its say as soon as it moves.
  await page.mouse.move(x + 5, y, { steps: 5 });
  await expect.poll(entry).toBe('context-menu-item-delete');
  await press('Escape');
});

test('what was chosen by key in a menu is where the ring goes, also if a click has opened the menu', async () => {
  await page.getByTestId('canvas-background').dblclick({ position: { x: 20, y: 20 } });
  await press('End', 'ArrowUp', 'ArrowUp', 'Enter');
  // The menu was opened by mouse but answered by key, so the new card must have the focus inside
  // an element that is marked as led by keys.
  await page.locator('[data-led-by-keys] [data-testid=canvas-node]:focus').waitFor();
});

test('Tab goes to a group as a whole before its first card', async () => {
  await press('Tab', 'Tab', 'Control+Shift+ArrowRight', 'Shift+F10', 'Enter', 'Escape');
  // Takes the ids in the order of the selection, the last of them being the card with the focus.
  // The group as a whole is thus 'picture-2', 'picture-1': both selected, the focus on its first
  // card.
  const tabTo = async (key: string, ...ids: string[]) => {
    await press(key);
    await focusOn(ids.at(-1) as string);
    expect(await selected()).toEqual(ids);
  };
  await tabTo('Tab', 'picture-2');
  await tabTo('Shift+Tab', 'picture-1');
  await tabTo('Shift+Tab', 'picture-2', 'picture-1');
  await tabTo('Shift+Tab', 'picture-0');
  await tabTo('Tab', 'picture-2', 'picture-1');
  await tabTo('Tab', 'picture-1');
  const description = page.locator(':focus').getAttribute('aria-description');
  expect(await description).toContain('In the group New Group');
});

test('the view follows the focus to the controls around a large selection', async () => {
  await press('Tab', 'Control+a', 'Enter');
  const handle = page.locator('[data-testid="selection-resize-handle"]:focus');
  // How many controls come before the handle does not matter. The check after the loop holds only
  // once the view has brought the handle wholly into the window.
  while ((await handle.count()) === 0) await press('Tab');
  await focusOn('selection-resize-handle');
});

test('a card is connected with one that is there, and disconnected again', async () => {
  const focused = (testId: string) => page.locator(`[data-testid="${testId}"]:focus`);
  const fed = () =>
    page.evaluate(() =>
      canvas
        .getState()
        .nodes.flatMap(({ id, parentIds }) => (parentIds.includes('picture-0') ? id : [])),
    );
  await press('Tab', 'Enter');
  await focused('node-prompt-input').waitFor();
  while ((await focused('node-connector-right').count()) === 0) await press('Tab');
  expect(await fed()).toEqual(['picture-1']);
  // Starts and ends with the focus on the right connector, so it can be called again. The entry's
  // text is read before the last Enter, since choosing moves the focus away.
  const chooseExisting = async (...keys: string[]) => {
    await press('Enter', 'ArrowUp', 'Enter', ...keys);
    const name = await page.locator(':focus').textContent();
    await press('Enter');
    await focused('node-connector-right').waitFor();
    return name;
  };
  const name = await chooseExisting('End');
  expect(await fed()).toHaveLength(2);
  // The same keys reach the same entry, which now offers the opposite.
  expect(await chooseExisting('End')).toBe(`Disconnect ${name}`);
  expect(await fed()).toEqual(['picture-1']);
});

test('a shortcut does nothing where its action is not available, and undo says why', async () => {
  const unavailable = () =>
    page.evaluate(() => {
      const context = { nodeIds: canvas.getState().selectedNodeIds };
      // An action without isAvailable counts as available: only a plain false puts its shortcuts
      // on the list.
      return Object.values(canvasActions).flatMap(({ shortcuts = [], isAvailable }) =>
        isAvailable?.(context) === false ? shortcuts : [],
      );
    });
  // Keeps the event object itself. Whether its default was prevented is read later, when the
  // handlers on the page have had their turn.
  await page.evaluate(`addEventListener('keydown', (event) => {
    pressed = event;
  }, { capture: true })`);
  const pressUnavailable = async () => {
    const shortcuts = await unavailable();
    await page.evaluate('before = canvas.getState()');
    for (const shortcut of shortcuts) {
      await press(shortcut.replace(/Mod|Ctrl/, 'Control'));
      // States are compared by identity, with the one from before the first shortcut, so a
      // replaced state object counts as an action too.
      const hasActed = await page.evaluate(
        'pressed.defaultPrevented || canvas.getState() !== before',
      );
      expect(hasActed, shortcut).toBe(false);
    }
    // Every unavailable shortcut has been pressed, but only the examples are returned, in the
    // order of the actions. An action added later thus need not be listed here.
    return shortcuts.filter((shortcut) => examples.includes(shortcut));
  };
  const travels = ['Mod+Z', 'Mod+Shift+Z', 'Ctrl+Y'];
  const examples = [...travels, 'Mod+D', 'Mod+Shift+D', 'Delete', 'Backspace'];
  expect(await pressUnavailable()).toEqual(examples);

  await press('Tab', 'ArrowRight', 'ArrowRight', 'Control+z');
  await opened.patchWithoutUndo('picture-1', { status: 'loading' });
  // A card is selected now, so duplicating and deleting are available again. What remains are undo
  // and redo, held back while picture-1 is loading.
  expect(await pressUnavailable()).toEqual(travels);
  await page.getByText('Undo and Redo wait while something is generating').waitFor();
  await page.getByTestId('alert-close').click();
});

test('no shortcut belongs to two actions or menu entries, of which only one would run', async () => {
  const menus = menuTemplate({
    platform: 'linux',
    applicationName: 'Morlavex',
    isDevelopmentRun: false,
    resizeWindow: () => {},
    sendToPage: () => {},
  });
  const ofMenus = menus
    .flatMap(({ submenu }) => submenu as MenuItemConstructorOptions[])
    .flatMap(({ accelerator = [] }) => accelerator);
  const ofActions = await page.evaluate(() =>
    Object.values(canvasActions).flatMap(({ shortcuts = [] }) => shortcuts),
  );
  const all = [...ofMenus, ...ofActions].map((keys) => keys.replace(/CmdOrCtrl|Mod/, 'Ctrl'));
  // Two empty lists would have no duplicates either, so this makes sure that something was
  // collected.
  expect(all).toEqual(expect.arrayContaining(['Ctrl+Shift+C', 'Ctrl+D']));
  // indexOf finds the first place of a text, so a repetition is one that stands elsewhere: in A,
  // B, A the last has index 2 but is found at 0. Modifiers must be spelled in the same order to
  // match.
  expect(all.filter((keys, index) => all.indexOf(keys) !== index)).toEqual([]);
});
