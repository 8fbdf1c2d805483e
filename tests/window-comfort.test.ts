/*
 * Checks in the running application that focus, small windows, double clicks, the assistant, the
 * queue and the system's colours behave well for whoever uses them. Layout is judged by measured
 * boxes and computed styles, mostly polled because the interface may still be moving. The tests
 * share one window and follow each other, so a test that changes its size or its emulated colours
 * sets them back at the end. Cards and names stay behind as well, and a test that needs an empty
 * canvas opens a new one or deletes what is there.
 */
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';
import { traceEvents } from './kit/trace.ts';

const running = runApplication({ isShared: true, isSignedIn: true });

const { find } = running;
const hasFocus = (testId: string) =>
  running.application.window.locator(`[data-testid="${testId}"]:focus`).waitFor();

test('in a window of 1100 × 700 at 200 %, the last entries can be pressed too', async () => {
  const { window } = running.application;
  // At 200 % a window of 1100 × 700 leaves half as many CSS pixels each way, 550 × 350.
  await window.setViewportSize({ width: 550, height: 350 });
  await find('topbar-settings').click();
  await find('topbar-audio-unmute').click();
  await window.keyboard.press('Escape');
  await find('toolbar-asset-library').click();
  await find('asset-library-close').click();

  await addCard(running.application.window, { x: 300, y: 200 });
  await hasFocus('node-prompt-input');
  await find('node-aspect-ratio').click();
  await find('node-aspect-ratio-21:9').click();
  // A trial click checks that the button can be reached and isn't covered, but doesn't press it,
  // so nothing is generated.
  await find('node-generate-button').click({ trial: true });
  await window.setViewportSize({ width: 1280, height: 800 });
});

test('the focus returns to what opened the assistant, and to a name that was written', async () => {
  const { window } = running.application;
  // Pressing a key on a locator focuses the element first, so the button is known as the place to
  // return to.
  await find('ask-morly-button').press('Enter');
  await hasFocus('new-agent-prompt-input');
  await window.keyboard.press('Escape');
  await hasFocus('ask-morly-button');

  await find('topbar-title').press('Enter');
  // Nothing is cleared beforehand. The exact comparison below therefore also proves that typing
  // replaces the old name.
  await window.keyboard.type('Harbour');
  await window.keyboard.press('Enter');
  await hasFocus('topbar-title');
  expect(await find('topbar-title').textContent()).toBe('Harbour');
});

test('a long name is read from its beginning, and leaves the answers to a question in sight', async () => {
  const { window } = running.application;
  await find('topbar-title').press('Enter');
  // Six letters thirty times make 180 characters, too long for the bar. The script runs from right
  // to left, so its beginning is at the right edge.
  await window.keyboard.insertText('مهرجان'.repeat(30));
  await window.keyboard.press('Enter');
  await hasFocus('topbar-title');
  // Measures the first letter alone through a range. If the text were cut off at its beginning,
  // that letter would lie beyond the right edge of the name's box.
  const isBeginningSeen = window.evaluate(`(() => {
    const name = document.querySelector('[data-testid="topbar-title"]');
    const letter = new Range();
    letter.setStart(name.firstChild, 0);
    letter.setEnd(name.firstChild, 1);
    return letter.getBoundingClientRect().right <= name.getBoundingClientRect().right;
  })()`);
  expect(await isBeginningSeen).toBe(true);

  await window.keyboard.press('Control+s');
  await find('topbar-save-state').getByText('Saved').waitFor();
  await window.setViewportSize({ width: 550, height: 350 });
  await find('topbar-projects').click();
  await find('project-row').first().hover();
  await find('project-delete').first().click();
  const question = find('project-delete-question');
  // The difference is the width that would have to be scrolled sideways. Zero means that the long
  // name doesn't push the answers out of the question.
  const cutOff = await question.evaluate(
    ({ scrollWidth, clientWidth }) => scrollWidth - clientWidth,
  );
  expect(cutOff).toBe(0);
  await find('project-delete-cancel').click();
  await window.keyboard.press('Escape');
  await window.setViewportSize({ width: 1280, height: 800 });
});

test('a double click opens what a click opens, and takes the cursor out of no prompt', async () => {
  const { keyboard, mouse } = running.application.window;
  // The second click of a double click must not undo the first. If it closed the menu or panel
  // again, the step after it would find nothing to press.
  await find('topbar-zoom').dblclick();
  await keyboard.press('Escape');
  // To the browser, a press that follows so quickly is the second of a double click.
  await mouse.down({ clickCount: 2 });
  // The pointer still rests on the zoom button, so this pair of events reopens the menu there, and
  // its entry must be within reach.
  await mouse.up({ clickCount: 2 });
  await find('topbar-zoom-100').click();
  await find('toolbar-history').dblclick();
  await find('history-close').click();
  await find('toolbar-add').dblclick();
  await find('node-library-item-image-node').dblclick();
  await hasFocus('node-prompt-input');
  // Escape has to come first: inside the prompt, Delete would edit text instead of removing the
  // card.
  for (const key of ['Escape', 'Delete']) await keyboard.press(key);
});

test('the card that somebody works on stays in sight when the assistant opens', async () => {
  // Beside this one, its prompt has little room while the assistant covers the rest.
  await addCard(running.application.window, { x: 640, y: 540, type: 'text' });
  await addCard(running.application.window, { x: 1050 });
  await find('ask-morly-button').click();
  // Gives the gap between the right edge of the card and the left edge of the panel. A card at 600
  // that is 320 wide, beside a panel at 940, has 20 left. While either has no box the result is 0,
  // which keeps the poll going.
  const roomBetween = async () => {
    const card = await find('canvas-node-card').last().boundingBox();
    const panel = await find('new-agent-panel').boundingBox();
    return card && panel ? panel.x - card.x - card.width : 0;
  };
  await expect.poll(roomBetween).toBeGreaterThan(0);
  // Its prompt stays below it, too.
  const gapBelow = async () => {
    // The last card is the one added second, and so the one being worked on. With its top at 200
    // and a height of 300, controls that begin at 512 leave a gap of 12.
    const { y, height } = (await find('canvas-node-card').last().boundingBox())!;
    return (await find('node-controls').last().boundingBox())!.y - y - height;
  };
  await expect.poll(gapBelow).toBeGreaterThan(0);
  await find('new-agent-close').click();
});

test('in a small window too, a clip stays in sight when the assistant opens', async () => {
  const { window } = running.application;
  // A new canvas leaves one card, which the locator further down needs, as it doesn't choose
  // between several.
  await openNewCanvas(window);
  await window.setViewportSize({ width: 1024, height: 700 });
  await addCard(running.application.window, { x: 700, y: 250, type: 'video' });
  await hasFocus('node-prompt-input');
  await find('ask-morly-button').click();
  const panel = await find('new-agent-panel').boundingBox();
  const endOfClip = async () => {
    const { x, width } = (await find('canvas-node-card').boundingBox())!;
    return x + width;
  };
  // The clip may touch the panel but not reach under it. Its position is polled because the canvas
  // may still be moving.
  await expect.poll(endOfClip).toBeLessThanOrEqual(panel!.x);
  await find('new-agent-close').click();
  await window.setViewportSize({ width: 1280, height: 800 });
});

test('Ctrl+A marks no words of the interface', async () => {
  const { window } = running.application;
  // The reload takes away any focus and selection that earlier tests left, so the first Ctrl+A
  // meets the bare page and the second an open menu.
  await window.reload();
  await window.keyboard.press('Control+a');
  await find('topbar-settings').click();
  await window.keyboard.press('Control+a');
  // The selection is turned into its text inside the page. An empty text means that no words are
  // marked.
  expect(await window.evaluate('String(getSelection())')).toBe('');
  await window.keyboard.press('Escape');
});

test('a menu that a click opens has no ring around it, whatever was pressed before', async () => {
  const { window } = running.application;
  // The key press makes the keyboard the last thing used, which is when browsers tend to draw a
  // focus ring. The click after it must still open the menu without one.
  await window.keyboard.press('Escape');
  await find('topbar-settings').click();
  await hasFocus('topbar-settings-menu');
  expect(await window.locator('[popover]:focus-visible').count()).toBe(0);
  await window.keyboard.press('Escape');
});

test('a panel that a click opens has no ring either, though somebody was writing', async () => {
  const { window } = running.application;
  await openNewCanvas(window);
  await addCard(running.application.window, { y: 200 });
  await hasFocus('node-prompt-input');
  await window.keyboard.type('fox');
  // Reads the outline of whatever has the focus at that moment, so the focus on the panel must be
  // awaited before each call.
  const ring = () =>
    window.evaluate<string>(`getComputedStyle(document.querySelector(':focus')).outlineStyle`);
  await find('toolbar-history').click();
  await hasFocus('history-panel');
  expect(await ring()).toBe('none');
  await find('history-close').click();
  // The opposite case: opened by key, the same panel must show its ring, so removing the ring
  // altogether would not pass.
  await find('toolbar-history').press('Enter');
  await hasFocus('history-panel');
  expect(await ring()).not.toBe('none');
  await find('history-close').click();
});

test('pictures that wait for Generate are started together from the queue', async () => {
  const { window } = running.application;
  // Takes the focus out of any prompt, so that Ctrl+A and Delete apply to the cards and not to
  // text.
  await find('canvas-background').click({ position: { x: 1200, y: 400 } });
  await window.keyboard.press('Control+a');
  await window.keyboard.press('Delete');
  const series = ['a frog', 'a heron', 'an owl'].map((animal) => `Same woodcut style: ${animal}`);
  for (const [place, prompt] of series.entries()) {
    // The cards stand at 200, 620 and 1040, far enough apart that each can be worked on by itself.
    await addCard(running.application.window, { x: 200 + place * 420, y: 230 });
    await hasFocus('node-prompt-input');
    await window.keyboard.type(prompt);
    await window.keyboard.press('Escape');
    await find('node-queue-button').click();
    // Waits until this picture is in the queue before the next card is added: one cancel button
    // after the first, three after the last.
    await expect.poll(() => find('generation-cancel').count()).toBe(place + 1);
  }
  const faults = `${running.profile.gateway.url}/sandbox/faults`;
  // Holds the first picture for ten minutes, so it is still being made while the queue is read.
  // That is why two of the three are left to generate.
  const slow = { route: 'POST /v1/images/generations', delayMs: 600_000 };
  await fetch(faults, { method: 'POST', body: JSON.stringify(slow) });
  await find('queue-wait-start').first().click();
  await find('queue-history-button').click();
  const queue = find('queue-indicator');
  for (const prompt of series) await queue.getByText(prompt).waitFor();
  await queue.getByText('Charged to your Morlavex account.').waitFor();
  // The text is laid out over several lines, which \s+ bridges. The dot doesn't cross a line
  // break, so the sentence in the middle must stand on one line.
  await expect
    .poll(() => queue.innerText())
    .toMatch(/Generate all 2\s+What is already being made.*\s+Cancel queue/);
  // Lets the held picture finish, as the count at the end needs all three.
  await fetch(faults, { method: 'DELETE' });
  await find('queue-generate-button').click();
  const pictures = window.getByTestId('canvas-node').getByRole('img', { name: 'Generated' });
  await expect.poll(() => pictures.count()).toBe(3);
});

test('where the system sets the colours, the chosen tab still differs from the others', async () => {
  const { window } = running.application;
  await window.emulateMedia({ forcedColors: 'active' });
  await find('account-button').click();
  // Moves the pointer away from the tabs, so that no hover colour is mistaken for the mark of the
  // chosen one.
  await window.mouse.move(2, 2);
  const groundOf = (isChosen: boolean) => {
    const tab = `document.querySelector('[role="tab"][aria-selected="${isChosen}"]')`;
    return window.evaluate(`getComputedStyle(${tab}).backgroundColor`);
  };
  await find('account-tab-account').waitFor();
  // The chosen tab is read repeatedly and compared with the first of the others, because its
  // colour may arrive a little later.
  await expect.poll(() => groundOf(true)).not.toBe(await groundOf(false));
  await window.keyboard.press('Escape');
  // Otherwise the system covers the words with a ground of their own colour.
  const adjustment = `getComputedStyle(document.querySelector('[role="tooltip"]')).forcedColorAdjust`;
  expect(await window.evaluate(adjustment)).toBe('none');
  await window.emulateMedia({ forcedColors: 'none' });
});

test('in place of a lost picture, nobody sees the sign of the browser', async () => {
  const { window } = running.application;
  // The picture is put into the page so that the application's styles apply to it. Its address
  // holds no image data, which makes the error certain, and the opacity is read before removal
  // because an element outside the page has no computed style.
  const opacity = window.evaluate(`new Promise((answer) => {
    const picture = document.body.appendChild(new Image(40, 40));
    picture.onerror = () => {
      answer(getComputedStyle(picture).opacity);
      picture.remove();
    };
    picture.src = 'data:image/png,';
  })`);
  expect(await opacity).toBe('0');
});

test('a card that appears has the browser style it alone, and not all others again', async () => {
  const { window } = running.application;
  // Puts marked clones beside the real card. Reading offsetWidth makes the browser finish styles
  // and layout at once, so the work belongs to this call and doesn't spill into a later trace.
  const addCopies = (count: number) =>
    window.evaluate(`(() => {
      const card = document.querySelector('[data-testid="canvas-node"]');
      for (let i = 0; i < ${count}; i += 1) {
        const copy = card.cloneNode(true);
        copy.dataset.copy = '';
        card.after(copy);
      }
      document.body.offsetWidth;
    })()`);
  // The fifty are added outside the trace. They are the crowd that must stay untouched when one
  // more card appears.
  await addCopies(50);
  const events = await traceEvents<StyleEvent>(window, 'devtools.timeline', () => addCopies(1));
  // Returning an empty array drops the other events. If no style event were left, Math.max would
  // give minus infinity and the check for more than 0 would fail, so an empty trace can't pass.
  const styled = events.flatMap(({ name, args }) =>
    name === 'UpdateLayoutTree' ? args.elementCount : [],
  );
  const inCard = await find('canvas-node').first().locator('*').count();
  // What depends on the size of the card is styled later, together with the layout.
  expect(Math.max(...styled)).toBeGreaterThan(0);
  // With 120 elements in a card the limit is 170, whereas styling the card and its fifty copies
  // again would come to more than 6,000. The allowance of 50 also covers the card itself, which
  // the count of its descendants leaves out.
  expect(Math.max(...styled)).toBeLessThan(inCard + 50);
  // Removes the clones by their mark, so the real card stays.
  await window.evaluate(
    `for (const copy of document.querySelectorAll('[data-copy]')) copy.remove()`,
  );
});

/**
 * Describes the trace events as far as they are read here. The trace holds other kinds too, so
 * elementCount should be used only after the name has been checked.
 */
interface StyleEvent {
  name: string;
  args: { elementCount: number };
}
