/*
 * Drives the assistant panel of one running application and checks what a reader meets there:
 * where the log stands, what is copied or pasted, and how conversations are opened again. The
 * application is started once, with a long conversation already kept in its library, and the tests
 * share its window. They run in order, so the agreement given in the setup, the window size and
 * the conversation left by one test carry over to the next. Small helpers send a question and
 * measure the log, while scripts kept as text are evaluated inside the page.
 */
import { randomUUID } from 'node:crypto';
import { beforeAll, expect, test } from 'vitest';
import { keepConversation } from './fixtures/keep-conversation.ts';
import { askShell } from './kit/ask-shell.ts';
import { glimpse } from './kit/glimpse.ts';
import { makeNode } from './kit/make-node.ts';
import { openProject } from './kit/open-project.ts';
import { runApplication } from './kit/run-application.ts';

/**
 * The kept conversation and the project opened much later must carry the same id, or the project
 * would open without its 250 turns.
 */
const id = randomUUID();
const title = 'Many boats';
const running = runApplication({
  isShared: true,
  isSignedIn: true,
  prepare({ libraryDir }) {
    const answer = 'It floats.\n\n- On a puddle\n- On the sea';
    // Boats are numbered from 1, so index 0 asks about boat 1 and index 249 about boat 250. The
    // long conversation test looks for these two as its beginning and its end.
    const turns = Array.from(
      { length: 250 },
      (_, index) => [`How does boat ${index + 1} float?`, answer] as const,
    );
    keepConversation(libraryDir, { workflowId: id, title, turns });
  },
});
const { find } = running;
const log = () => running.application.window.getByRole('log');

/**
 * Replaces whatever stands in the field and returns after the click, not after the answer. Callers
 * wait for the words they expect.
 */
async function ask(words: string) {
  await find('new-agent-prompt-input').fill(words);
  await find('new-agent-send-button').click();
}

/**
 * Pixels still hidden below the visible part. With a content height of 2000, a scroll of 1400 and
 * a view of 600, it gives 0. Scroll positions can be fractions, so the tests compare with a small
 * limit and not with 0.
 */
const distanceToEnd = () =>
  log().evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
const lengthOf = async () => (await log().innerText()).length;

/**
 * Returns once the log holds over 200 characters more than at the call: from 1000 it waits for at
 * least 1201. It needs an answer that is still arriving, otherwise the poll runs out of time and
 * the test fails.
 */
async function untilLonger() {
  const length = await lengthOf();
  await expect.poll(lengthOf).toBeGreaterThan(length + 200);
}

// The question of agreement is answered after the first message is sent, and the answer follows.
// The last wait is for the send button, which the next question needs.
beforeAll(async () => {
  await find('ask-morly-button').click();
  await ask('sandbox:answer');
  await find('new-agent-agree').click();
  await log().getByText('Mind the storm drain.').waitFor();
  await find('new-agent-send-button').waitFor();
});

test('a line across an answer is as wide as its words', async () => {
  const widthOf = async (selector: string) =>
    (await log().locator(selector).last().boundingBox())!.width;
  expect(await widthOf('hr')).toBe(await widthOf('blockquote'));
});

/** What a letter gets from an answer, from the first entry of its list on. */
const COPY_UNTIL = `(end) => {
  const marked = document.createRange();
  const [first] = document.querySelectorAll('[role=log] li');
  marked.setStart(first.firstChild, 0);
  marked.setEnd(document.querySelector('[role=log] ' + end), 1);
  getSelection().removeAllRanges();
  getSelection().addRange(marked);
  document.activeElement.blur();
  const clipboardData = new DataTransfer();
  document.body.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }));
  getSelection().removeAllRanges();
  return clipboardData.getData('text/html');
}`;

// The range starts and ends inside entries of one list in the first case, so the selected nodes
// alone hold no list element. The pattern still asks for the ol around them. The copy event is
// made by the script, so the HTML it reads back is what the page's own handler put there.
test('copied words keep their lists and tables, and leave the colors of the window', async () => {
  for (const [end, copied] of [
    ['li:last-child', /^<ol[^>]*><li>Fold the sheet.*apart\.<\/li>\s*<\/ol>$/s],
    ['table', /^<ol[^>]*><li>Fold the sheet.*<table.*floats for/s],
  ] as const) {
    // The script is the text of a function, so it is put in parentheses and called within the
    // evaluated text. The selector goes in between single quotes and must not contain one itself.
    const html = await running.application.window.evaluate<string>(`(${COPY_UNTIL})('${end}')`);
    expect(html).toMatch(copied);
    expect(html).not.toMatch(/style=|class=/);
  }
});

test('the copy button of an answer gives its text, and the formatted words to whoever takes them', async () => {
  await log().locator('[data-role=assistant]').last().hover();
  // The watch starts before the click and is awaited after it, so that a label shown for a moment
  // is not missed.
  const isCopied = glimpse(running.application.window, '[role="log"] button', 'Copied');
  await find('agent-copy-message').last().click();
  await isCopied;
  const { text, html } = await askShell(running.application.window, 'read-clipboard');
  // The plain text keeps its Markdown marks, such as the two signs before a heading. The HTML must
  // have real elements in their place, with no asterisks left over from bold words.
  expect(text).toContain('## A paper boat');
  expect(html).toMatch(/<h2[^>]*>A paper boat<.*<ol.*<table/s);
  expect(html).not.toMatch(/style=|class=|\*\*/);
});

/** Where the question stands in each frame, and whether the answer still has room below it. */
const WATCH = `{
  globalThis.seen = [];
  const view = document.querySelector('[role="log"]');
  const question = [...view.querySelectorAll('[data-scroll-anchor]')].at(-1);
  const watch = () => {
    const hasRoom = Number.parseFloat(view.firstElementChild.style.paddingBottom) > 0;
    seen.push({ hasRoom, y: question.getBoundingClientRect().y });
    requestAnimationFrame(watch);
  };
  watch();
}`;

test('who is at the end stays there while an answer grows, and who reads above is left in peace', async () => {
  const { window } = running.application;
  await ask('sandbox:slow-answer');
  await log().getByText('The boat turns once').first().waitFor();
  // From here the page notes one sample per frame in a global list, and each later read fetches
  // the whole list so far.
  await window.evaluate(WATCH);
  const seen = () => window.evaluate<{ hasRoom: boolean; y: number }[]>('seen');
  await expect.poll(async () => (await seen()).at(-1)!.y).toBeLessThan(0);
  // Frames that still had room below the answer must all show the question at one height. Heights
  // of 120, 120 and 120 make a set of size 1, while 120 and 118 make 2. Having no such frame gives
  // 0 and fails as well.
  const places = (await seen()).filter(({ hasRoom }) => hasRoom).map(({ y }) => y);
  expect(new Set(places).size).toBe(1);
  await untilLonger();
  await expect.poll(distanceToEnd).toBeLessThan(60);

  // The wheel acts where the pointer is, so the pointer has to be over the log first.
  await log().hover();
  await window.mouse.wheel(0, -500);
  const jump = find('agent-jump-to-latest');
  await expect.poll(() => jump.getAttribute('data-shown')).toBe('true');
  const above = log().getByText('Mind the storm drain.');
  await above.scrollIntoViewIfNeeded();
  // The place is taken after the scrolling and compared exactly once the answer has grown, so even
  // a shift of one pixel fails.
  const read = await above.boundingBox();
  await untilLonger();
  expect(await above.boundingBox()).toEqual(read);

  await jump.click();
  await untilLonger();
  await expect.poll(distanceToEnd).toBeLessThan(60);
  // Ends the slow answer, which would otherwise still be running when the next test waits for the
  // send button.
  await find('new-agent-cancel-run').click();
});

test('what one folds and unfolds at the end stays under the hand', async () => {
  const { window } = running.application;
  await window.setViewportSize({ width: 1024, height: 560 });
  await find('new-agent-send-button').waitFor();
  await ask('sandbox:answer');
  await log().getByText('They want to fold a boat.').waitFor();
  await find('new-agent-send-button').waitFor();
  await log().hover();
  await window.mouse.wheel(0, 5000);
  await expect.poll(distanceToEnd).toBeLessThan(2);
  for (const title of ['Reasoning', 'Agent progress']) {
    const head = log().getByRole('button', { name: title, exact: true }).last();
    const place = await head.boundingBox();
    // Both sections must be open at first: the first click folds, the second unfolds, the third
    // folds again. The page is at its end, where a change in height would most easily move the
    // heading.
    for (const isOpen of ['false', 'true', 'false']) {
      await head.click();
      await expect.poll(() => head.getAttribute('aria-expanded')).toBe(isOpen);
      // Waits for a frame and then for a task after it, so layout and whatever follows from it in
      // that frame are done before the heading is measured.
      await window.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))');
      expect(await head.boundingBox()).toEqual(place);
    }
  }

  // A larger window shows more of what was said, and not an empty place below it.
  const question = log().locator('[data-scroll-anchor]').last();
  const top = async () => (await question.boundingBox())!.y;
  // A negative top means the question has gone above the window. Once the window is taller, the
  // earlier words must come down to fill it.
  await expect.poll(top).toBeLessThan(0);
  await window.setViewportSize({ width: 1024, height: 1200 });
  await expect.poll(top).toBeGreaterThan(100);

  // Nor does the message that one edits move away.
  await window.setViewportSize({ width: 1024, height: 750 });
  await log().hover();
  await window.mouse.wheel(0, 5000);
  await expect.poll(distanceToEnd).toBeLessThan(2);
  // Measured at the end of the log, before editing starts, since opening the edit box could change
  // the height of the message.
  const place = await top();
  await find('agent-edit-message').press('Enter');
  await find('agent-edit-box').waitFor();
  await window.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))');
  expect(await top()).toBe(place);
  await find('agent-edit-cancel').click();
});

test('the panel opens at the end of an answer with many steps', async () => {
  // Twelve calls that each create one node, spaced 400 apart, so the last stands at x 4400.
  const boats = Array.from({ length: 12 }, (_, index) => ({
    name: 'createNodes',
    input: {
      nodes: [
        {
          clientRef: `boat-${index}`,
          type: 'Text',
          title: `Boat ${index}`,
          prompt: 'It floats.',
          position: { x: index * 400, y: 0 },
        },
      ],
    },
  }));
  await ask(`sandbox:calls ${JSON.stringify([boats])}`);
  await log().getByText('That is done.').waitFor();
  await find('new-agent-send-button').waitFor();
  await find('new-agent-close').click();
  // The old panel has to be gone first, otherwise the wait for the closing words could be met by
  // its text and not by the reopened one.
  await find('new-agent-panel').waitFor({ state: 'detached' });
  await find('ask-morly-button').click();
  await log().getByText('That is done.').waitFor();
  // The heights of the steps are known once they have been drawn.
  await running.application.window.waitForTimeout(500);
  // Read once and not polled: the panel must already stand at its end after the pause.
  expect(await distanceToEnd()).toBeLessThan(2);
});

/** The number of the first question that one sees whole, once the view has come to rest. */
const QUESTION_IN_SIGHT = `(async () => {
  const view = document.querySelector('[role="log"]');
  await new Promise((done) => view.addEventListener('scrollend', done));
  const { top, bottom } = view.getBoundingClientRect();
  const isInSight = (entry) => {
    const place = entry.getBoundingClientRect();
    return place.bottom > top && place.top < bottom;
  };
  const find = () => [...view.firstElementChild.children].filter(isInSight);
  while (find().some((entry) => !entry.textContent)) await new Promise(requestAnimationFrame);
  const question = find().slice(1).find((entry) => 'scrollAnchor' in entry.dataset);
  return Number(/boat (\\d+)/.exec(question.textContent)[1]);
})()`;

test('a long conversation opens at its end, and its beginning is one key away', async () => {
  const { window } = running.application;
  const nodes = [makeNode('words', 'Text')];
  await openProject(window, running.profile, { id, title, nodes });
  // The word after the number keeps boat 1 from also matching boat 10 or boat 100.
  const question = (number: number) => log().getByText(`How does boat ${number} float?`);
  await question(250).waitFor();
  await expect.poll(distanceToEnd).toBeLessThan(300);

  await log().hover();
  // Started before the wheel turns and awaited afterwards, because the script listens for the end
  // of a scroll and could miss it if it began later. It passes over the first entry in sight,
  // which may be cut off at the top.
  const inSight = window.evaluate<number>(QUESTION_IN_SIGHT);
  await window.mouse.wheel(0, -3000);
  const read = question(await inSight);
  const place = await read.boundingBox();
  // All that was said before is drawn by and by, and moves nothing that one reads.
  await question(1).waitFor({ state: 'attached', timeout: 60_000 });
  expect(await read.boundingBox()).toEqual(place);

  await log().press('Home');
  await expect.poll(() => log().evaluate((view) => view.scrollTop)).toBe(0);
  await expect.poll(async () => (await question(1).boundingBox())!.y).toBeGreaterThan(0);
});

// The wait for the first words makes sure the answer is under way before it is left. The first
// entry of the history is then expected to be the conversation just left.
test('an answer that was left in its middle says so when one comes back', async () => {
  await ask('sandbox:slow-answer');
  await log().getByText('The boat turns once').first().waitFor();
  await find('new-agent-new-conversation-button').click();
  await find('new-agent-history-button').click();
  await find('new-agent-history-entry').first().click();
  await log().getByText('Run cancelled').waitFor();
});

/**
 * Text of a function that pastes into whatever has the focus, without touching the real clipboard.
 * An event made by a script inserts nothing by itself, so words that appear were put there by the
 * page's handler.
 */
const PASTE = `(text) => {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  document.activeElement.dispatchEvent(paste);
}`;

test('in a low window, what went wrong comes into sight by itself', async () => {
  const { window } = running.application;
  await window.setViewportSize({ width: 550, height: 350 });
  await ask('sandbox:blocked');
  await find('new-agent-error').waitFor();
  // The test does not scroll here, so the log must move to the error on its own.
  await expect.poll(distanceToEnd).toBeLessThan(24);
  await window.setViewportSize({ width: 1280, height: 800 });
});

test('a whole screenplay is pasted, taken back, and sent as it is', async () => {
  const { window } = running.application;
  const field = find('new-agent-prompt-input');
  const script = Array.from({ length: 3000 }, (_, line) =>
    line % 4 ? `  ANNA: <b>Boat</b> & "rain" ${line}` : '',
  ).join('\n');
  await field.fill('Read this:');
  // Encoding as JSON makes the screenplay a valid literal inside the evaluated text, with its
  // quotes and line breaks escaped. The field keeps the focus from being filled, and the paste
  // goes there.
  await window.evaluate(`(${PASTE})(${JSON.stringify(script)})`);
  // One undo must take back the whole paste and leave the words typed before it.
  await field.press('Control+z');
  await expect.poll(() => field.innerText()).toBe('Read this:');
  await field.press('Control+Shift+z');
  await field.press('Enter');
  const said = log().locator('[data-scroll-anchor]').last();
  await said.getByText('Read this:').waitFor();
  // Reads textContent, since innerText follows the layout and could give other spaces and line
  // breaks.
  await expect.poll(() => said.getByText('Read this:').textContent()).toBe(`Read this:${script}`);
});

test('a chosen model goes along when its sentence is cut and pasted', async () => {
  const { keyboard } = running.application.window;
  const field = find('new-agent-prompt-input');
  const chip = field.locator('[data-agent-model-chip]');
  await find('new-agent-send-button').waitFor();
  await field.click();
  await keyboard.type('/');
  await find('agent-model-tag-option').last().click();
  await keyboard.type('a boat');
  const sentence = await field.innerText();
  await keyboard.press('Control+a');
  await keyboard.press('Control+x');
  await expect.poll(() => chip.count()).toBe(0);
  await keyboard.press('Control+v');
  await chip.waitFor();
  expect(await field.innerText()).toBe(sentence);
  // The first undo takes back the paste and the second the cut, which brings the chip and its
  // sentence back.
  await keyboard.press('Control+z');
  await keyboard.press('Control+z');
  await chip.waitFor();
  expect(await field.innerText()).toBe(sentence);
});

test('whoever writes before a conversation is there goes on in it, and sees that it is loading', async () => {
  const { window } = running.application;
  const { promise: isLoaded, resolve: load } = Promise.withResolvers<void>();
  const address = '**/new-agent/runs?*conversationId*';
  await find('new-agent-send-button').waitFor();
  await find('new-agent-new-conversation-button').click();
  await find('new-agent-history-button').click();
  // The route is set before the history entry is clicked, so the request for the runs is held
  // until load is called. The message is sent in that gap.
  await window.route(address, async (route) => {
    await isLoaded;
    await route.continue();
  });
  await find('new-agent-history-entry').first().click();
  await find('new-agent-panel').getByRole('status').getByText('Loading history...').waitFor();
  await find('new-agent-prompt-input').fill('sandbox:recall');
  await find('new-agent-prompt-input').press('Enter');
  load();
  // A message that had started a new conversation would be told that it began with itself. The
  // pattern refuses that reply and accepts another beginning.
  await log()
    .getByText(/You began with: (?!sandbox:recall)/)
    .waitFor();
  await window.unroute(address);
});

test('a new project that is saved for the first time has no conversation to load', async () => {
  const { window } = running.application;
  await find('topbar-projects').click();
  await find('projects-new').click();
  // Whatever is asked for now stays on its way.
  const address = '**/new-agent/runs?*';
  // The handler neither continues nor answers the request, so a load that had begun would keep its
  // notice on the screen.
  await window.route(address, () => {});
  await find('toolbar-add').click();
  await find('node-library-item-text-node').click();
  await find('topbar-save-state').getByText('Saved').waitFor();
  // Counting does not wait, so the pause gives a notice time to appear before its absence is
  // checked.
  await window.waitForTimeout(300);
  expect(await find('new-agent-panel').getByText('Loading history').count()).toBe(0);
  await window.unroute(address);
});
