/*
 * Tries the assistant against a real canvas: what goes from the cards into a message, what its
 * calls change there, which questions it asks before it pays or deletes, and how panel, view and
 * keys give way to each other. The first tests work one after the other on the same project, so
 * cards, undo steps and the place of the view are handed on, and several tests end by restoring
 * them. The later ones open a project of their own. Calls of the assistant are written into the
 * message itself by letAssistantCall, so each test decides exactly what the model does.
 */
import { beforeAll, expect, test } from 'vitest';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { picturePath } from './fixtures/pictures.ts';
import { submissions } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { openProject } from './kit/open-project.ts';
import { drag, spotOf } from './kit/pointer.ts';
import { pressAtOnce } from './kit/press-at-once.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true });
const { find } = running;
/**
 * The id finds the node and the second part the card inside it, so that clicks and measures leave
 * out the controls around it.
 */
const card = (id: string) =>
  running.application.window.locator(`[data-node-id="${id}"] [data-testid="canvas-node-card"]`);
/**
 * A place near the upper left of a card, for clicks that select it or open its menu.
 */
const corner = { x: 40, y: 30 };
const press = (key: string) => running.application.window.keyboard.press(key);

const picture = picturePath('dusk', 900, 600);
/**
 * 5 letters 40 times are 200 without a space, so the title can't be broken between words. Later
 * tests need this to see whether it pushes buttons aside.
 */
const longName = 'Words'.repeat(40);
const nodes: WorkflowNode[] = [
  makeNode('lake', 'Image', {
    x: 0,
    title: 'Lake',
    prompt: 'A lake',
    status: 'success',
    resultUrl: picture,
    resultAspectRatio: '3/2',
    resultUrls: [picture, picturePath('dawn', 900, 600)],
  }),
  makeNode('words', 'Text', { x: 900, title: longName, prompt: 'A lake', textMode: 'editing' }),
];

beforeAll(async () => {
  const { window } = running.application;
  // Set before the project is opened, so that the setting is there when the canvas is drawn.
  await window.evaluate(`localStorage.setItem('morlavex-developer-mode.v1', 'true')`);
  await openProject(window, running.profile, { title: 'Lakes', nodes });
});

test('what lies on the canvas goes into the next message, and the panel makes room for itself', async () => {
  await card('lake').click({ button: 'right', position: corner });
  await find('context-menu-item-add-to-chat').hover();
  await find('context-menu-item-all-items').click();
  const attachments = find('new-agent-panel').getByTestId('agent-attachment-card');
  await attachments.nth(1).waitFor();
  await running.application.window
    .locator('[data-testid="new-agent-prompt-input"]:focus')
    .waitFor();
  await expect.poll(() => attachments.allInnerTexts()).toEqual(['Lake #1', 'Lake #2']);
  // Letters that follow the choice of a model at once stay in their order.
  await pressAtOnce(running.application.window, '/', 'Enter', 'o');
  // A frame passes before the last letter, so it arrives after the window has drawn what the first
  // keys did.
  await running.application.window.evaluate('new Promise(requestAnimationFrame)');
  await press('k');
  // The message must end in the chosen model, a space and the letters in the order typed. A focus
  // that came too late would lose or swap them.
  await expect.poll(() => find('new-agent-prompt-input').innerText()).toMatch(/\/.+ ok$/);
  // The settings button leaves the top bar while the panel is open, and comes back below once it
  // is closed.
  await expect.poll(() => find('topbar-settings').count()).toBe(0);

  await find('toolbar-history').click();
  await find('new-agent-panel').waitFor({ state: 'detached' });
  await find('topbar-settings').waitFor();
  await press('Control+Shift+c');
  await find('history-panel').waitFor({ state: 'detached' });

  // What is there already is not added again.
  await press('Control+Shift+c');
  await find('new-agent-panel').waitFor({ state: 'detached' });
  await find('canvas-background').click({ position: { x: 700, y: 700 } });
  await press('Control+a');
  await card('words').click({ button: 'right', position: corner });
  await find('context-menu-item-add-to-chat').click();
  await attachments.nth(2).waitFor();
  // All cards are selected, yet just the text is new. The two pictures of the lake were attached
  // before and keep their places.
  await expect.poll(() => attachments.allInnerTexts()).toEqual(['Lake #1', 'Lake #2', longName]);
  await find('new-agent-close').click();
});

test('how a run went is copied for a report', async () => {
  const { window } = running.application;
  await find('canvas-background').click({ position: { x: 700, y: 700 } });
  await card('lake').click({ button: 'right', position: corner });
  await find('context-menu-item-copy-run-data').click();
  // An empty clipboard gives an empty text, so the poll goes on instead of failing.
  const copied = async () => (await askShell(window, 'read-clipboard')).text ?? '';
  await expect.poll(copied).toContain('"schemaVersion": 1');
  expect(JSON.parse(await copied()).nodes).toMatchObject([{ id: 'lake', title: 'Lake' }]);
});

test('a picture is put into words, at the second try, also while another project is open', async () => {
  const { window } = running.application;
  // The first try meets this refusal. The second is held back further down, so it is still open
  // when the project changes.
  await fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /chat/completions', status: 429 }),
  });
  await card('lake').click({ position: corner });
  await find('node-connector-right').first().click();
  await find('context-menu-item-analyze-image').click();
  // The locator is looked up anew at each use, so it finds the field again after the project was
  // left and opened once more.
  const text = find('text-node-input').last();
  await find('text-node-trouble').getByText('Try again shortly').waitFor();
  expect(await text.inputValue()).toBe('');
  const answer = await holdAnswers(running.profile.gateway, 'POST /chat/completions');
  await find('text-node-try-again').click();
  await find('text-node-trouble').waitFor({ state: 'detached' });
  // The order matters: the answer is released only when the other canvas is open, so its words
  // arrive for a project that isn't on the screen.
  await openNewCanvas(window);
  await answer();
  await find('topbar-projects').click();
  await find('project-row').getByRole('button', { name: 'Lakes' }).first().click();
  await expect.poll(() => text.inputValue()).toMatch(/\w+ \w+/);
  // Lake, the long text and the new text are three. A second try that made another card would give
  // four.
  await expect.poll(() => find('canvas-node').count()).toBe(3);
});

/**
 * All calls go into a single step: two calls a and b become [[a, b]]. It neither waits for an
 * earlier run to end nor clicks the agreement, so the tests see to both themselves.
 */
async function letAssistantCall(...toolCalls: { name: string; input: object }[]) {
  const steps = JSON.stringify([toolCalls]);
  await find('new-agent-prompt-input').fill(`Once more, sandbox:calls ${steps}`);
  await find('new-agent-send-button').click();
}

test('the controls of a card make room for the assistant', async () => {
  const { mouse } = running.application.window;
  await mouse.move(600, 700);
  // Moves the view sideways so that the controls of the card lie where the panel will open.
  await mouse.wheel(-700, 0);
  await card('lake').click({ position: corner });
  const controls = (await find('node-controls').boundingBox())!;
  await find('ask-morly-button').click();
  // The controls must have moved to the left of where they were, and their right edge may at most
  // touch the panel. With the panel at 900, controls at 500 that are 400 wide just fit.
  const isClear = async () => {
    const [{ x, width }, panel] = await Promise.all([
      find('node-controls')
        .boundingBox()
        .then((box) => box!),
      find('new-agent-panel').boundingBox(),
    ]);
    return x < controls.x && x + width <= panel!.x;
  };
  await expect.poll(isClear).toBe(true);
  await find('new-agent-close').click();
  // Closing the panel has to bring them back to exactly the same box, not just near it.
  await expect.poll(() => find('node-controls').boundingBox()).toEqual(controls);
  await mouse.move(600, 700);
  // Undoes the move from the beginning, since the next test starts from this view.
  await mouse.wheel(700, 0);
});

test('a copy that the assistant makes is not left under its panel', async () => {
  const { mouse } = running.application.window;
  await mouse.move(600, 700);
  await mouse.wheel(-330, 0);
  await find('ask-morly-button').click();
  const update = { nodeType: 'Image', target: { nodeId: 'lake' }, patch: { prompt: 'At night' } };
  // Asks for a copy instead of a change to the lake itself. The new card is recognised by its id,
  // which begins with agent-.
  const updates = [{ ...update, resultHandling: 'duplicate' }];
  await letAssistantCall({ name: 'updateNodes', input: { updates } });
  // This is the first message that the file sends, so the agreement is asked here. The later tests
  // count on it having been given.
  await find('new-agent-agree').click();
  const copy = running.application.window.locator('[data-node-id^="agent-"]').first();
  const panel = await find('new-agent-panel').boundingBox();
  const isClear = async () => {
    const { x, width } = (await copy.boundingBox())!;
    return x + width < panel!.x;
  };
  await expect.poll(isClear).toBe(true);

  // The panel gives the keys back, but not to the card that had them before.
  await find('new-agent-prompt-input').press('Escape');
  await find('new-agent-panel').waitFor({ state: 'detached' });
  // The copy stays selected, so the keys that are pressed next concern it and not the lake.
  expect(await copy.getAttribute('data-selected')).toBe('true');
  await find('ask-morly-button').click();
});

test('several new cards are in sight with the upright pictures that they will get', async () => {
  // The zoom can be reached in the top bar while the panel is closed. At 100 percent the sizes
  // measured below don't depend on what earlier tests did to the view.
  await find('new-agent-close').click();
  await find('topbar-zoom').click();
  await find('topbar-zoom-100').click();
  await find('ask-morly-button').click();
  const entry = { type: 'Image', prompt: 'A coat', settings: { aspectRatio: '9:16' } };
  // Both cards ask for the same position, so the canvas has to find a place for each.
  const nodes = ['front', 'back'].map((clientRef) => ({
    ...entry,
    clientRef,
    position: { x: 0, y: 0 },
  }));
  await letAssistantCall({ name: 'createNodes', input: { nodes } });
  const back = running.application.window.locator('[data-node-id^="agent-back"]').first();
  await back.waitFor();
  const { height } = (await find('new-agent-panel').boundingBox())!;
  // Works out where the lower edge will be once the picture is there, from the width and 9:16. A
  // card at 100 that is 270 wide will end at 100 + 480 = 580.
  const end = async () => {
    const { y, width } = (await back.boundingBox())!;
    return y + (width * 16) / 9;
  };
  await expect.poll(end).toBeLessThan(height);

  // The others stand above them.
  const { mouse } = running.application.window;
  await mouse.move(600, 500);
  await mouse.wheel(0, -400);
});

/**
 * The mode keeps the order to the lake itself, so the question below counts generations for this
 * one card.
 */
const makeLake = {
  name: 'queueNodes',
  input: { targets: [{ nodeId: 'lake' }], mode: 'targets_only' },
};

test('the question before a generation says what it would cost by now', async () => {
  const { window } = running.application;
  await letAssistantCall(makeLake);
  const question = find('new-agent-generation-approval');
  await question.getByText('1 generation', { exact: true }).waitFor();
  // The number of pictures is changed while the question is open. It must follow from 1 to 4, or
  // the yes would be given for another price.
  await card('lake').click({ position: corner });
  await window.getByText('x1', { exact: true }).click();
  await window.getByText('x4', { exact: true }).click();

  await question.getByText('4 generations').waitFor();
  await find('new-agent-generation-reject').press('Enter');
  await question.waitFor({ state: 'detached' });
  // The button that had the focus is gone with its question. One Tab must still lead to the field
  // and not to the beginning of the window.
  await press('Tab');
  await window.locator('[data-testid="new-agent-prompt-input"]:focus').waitFor();
});

test('a question is seen while the panel is closed, and counts what is left when it is answered', async () => {
  const { window } = running.application;
  await find('new-agent-send-button').waitFor();
  const targets = [{ nodeId: 'lake' }, { nodeId: 'words' }];
  await letAssistantCall({ name: 'deleteNodes', input: { targets } });
  const question = find('new-agent-generation-approval');
  await question.getByText('2 nodes').waitFor();
  // A typed yes is not taken as the answer to the question. The message stays unsent, and the
  // reason is shown.
  await find('new-agent-prompt-input').fill('yes');
  await press('Enter');
  await find('new-agent-why-not-sent').getByText('Answer the question above first.').waitFor();
  // The long name pushes no answer out of the panel.
  const panel = await find('new-agent-panel').boundingBox();
  const answer = await find('new-agent-generation-approve').boundingBox();
  expect(answer!.x + answer!.width).toBeLessThan(panel!.x + panel!.width);
  await find('new-agent-close').click();
  await find('ask-morly-questions').waitFor();
  // The card is deleted by hand while the question still names it, so of 2 nodes 1 is left to ask
  // about.
  await card('words').click({ position: corner });
  await window.keyboard.press('Delete');
  await card('words').waitFor({ state: 'detached' });
  await window.getByRole('button', { name: 'Ask Morly, 1 question waiting' }).click();
  await question.getByText('1 node', { exact: true }).waitFor();
  await find('new-agent-generation-reject').click();
  await find('new-agent-panel').getByText('Skipped', { exact: true }).last().waitFor();
  // Takes back the deletion by hand, so that the next test finds the text card again.
  await window.getByRole('log').press('Control+z');
  await card('words').waitFor();
});

test('a double-click says yes to one question only, and neither stops a message nor sends one by itself', async () => {
  const remove = (nodeId: string) => ({ name: 'deleteNodes', input: { targets: [{ nodeId }] } });
  await find('new-agent-send-button').waitFor();
  // Two calls in one step give two questions, the lake first and the text second.
  await letAssistantCall(remove('lake'), remove('words'));
  // The second click comes when the question may already be gone and the other one could have
  // moved under the pointer. The lake must still be asked about.
  await find('new-agent-generation-approve').nth(1).dblclick();
  await card('words').waitFor({ state: 'detached' });
  await find('new-agent-generation-approval').getByText('Lake').waitFor();

  const field = find('new-agent-prompt-input');
  await field.fill('sandbox:answer');
  // Here the first click stops the run and the second may meet the send button in the same place.
  // The message has to stay in the field.
  await find('new-agent-cancel-run').dblclick();
  await find('new-agent-send-button').waitFor();
  expect(await field.innerText()).toBe('sandbox:answer');
  // The other way round, the second click may meet the button that stops. The answer still has to
  // come to its words.
  await find('new-agent-send-button').dblclick();
  await find('new-agent-panel').getByText('It needs').last().waitFor();
});

test('however much is asked at once, the assistant can be stopped', async () => {
  // The first question names the lake once and the twelfth names it twelve times, so no two calls
  // are the same.
  const questions = Array.from({ length: 12 }, (_, place) => ({
    name: 'deleteNodes',
    input: { targets: Array(place + 1).fill({ nodeId: 'lake' }) },
  }));
  await find('new-agent-send-button').waitFor();
  await letAssistantCall(...questions);
  await expect.poll(() => find('new-agent-generation-approval').count()).toBe(12);
  await find('new-agent-cancel-run').click();
  await find('new-agent-generation-approval').first().waitFor({ state: 'detached' });
});

test('from a panel one takes back what was done on the canvas, and deletes nothing there', async () => {
  const conversation = running.application.window.getByRole('log');
  // The field of the message keeps the cursor. Only where something was written, that is taken back first.
  for (const place of [conversation, find('new-agent-prompt-input')]) {
    await place.press('Control+z');
    await card('words').waitFor();
    await place.press('Control+Shift+Z');
    await card('words').waitFor({ state: 'detached' });
  }
  // Now the field has something to take back. The undo belongs to the letter, and the text card
  // stays deleted.
  await press('x');
  await press('Control+z');
  await card('words').waitFor({ state: 'detached' });
  await conversation.press('Control+z');
  await card('words').waitFor();
  await card('lake').click({ position: corner });
  // The lake is still selected, but the keys are in the conversation, so Delete must not reach it.
  // The same is tried from the history below.
  await conversation.press('Delete');
  await find('new-agent-selected-nodes-tab').waitFor();
  await find('toolbar-history').click();
  await find('history-panel').press('Delete');
  await find('history-close').click();
  await expect.poll(() => card('lake').count()).toBe(1);
});

test('whoever stops the assistant reads what goes on, and where to stop it', async () => {
  const { window } = running.application;
  // The one order is delayed by a minute, so its generation is still going on when the assistant
  // is stopped.
  const slow = { route: 'POST /v1/images/generations', delayMs: 60_000, times: 1 };
  const faults = `${running.profile.gateway.url}/sandbox/faults`;
  await fetch(faults, { method: 'POST', body: JSON.stringify(slow) });
  await find('ask-morly-button').click();
  const update = { nodeType: 'Image', target: { nodeId: 'lake' }, patch: { prompt: 'A lake' } };
  await letAssistantCall({ name: 'updateNodes', input: { updates: [update] } }, makeLake);
  await find('new-agent-generation-approve').click();
  await find('generation-loader').waitFor();
  await find('new-agent-cancel-run').click();
  const notice = window.getByText('1 generation goes on. To stop it, open the queue');
  await notice.waitFor();
  await find('new-agent-new-conversation-button').click();
  // The notice belongs to the generation and not to the conversation on the screen. It stays when
  // another begins and when the old one is opened again, until the queue stops the work.
  await notice.waitFor();
  await find('new-agent-history-button').click();
  // However long a title is, the button that deletes its conversation stays in the menu.
  await find('new-agent-history-entry').getByText('Once more').first().waitFor();
  const menu = `document.querySelector('[data-testid="new-agent-history-menu"]')`;
  // A difference of 0 means that nothing in the menu reaches past its side.
  expect(await window.evaluate(`${menu}.scrollWidth - ${menu}.clientWidth`)).toBe(0);
  await find('new-agent-history-entry').first().click();
  await window.getByRole('log').getByText('sandbox:calls').first().waitFor();
  await notice.waitFor();
  await find('queue-history-button').click();
  await find('queue-cancel-button').click();
  await notice.waitFor({ state: 'detached' });
});

test('a yes pays for nothing that another window has made meanwhile', async () => {
  const { window } = running.application;
  // The test chooses the id itself, so that it can read and save this project past the open
  // window.
  const id = crypto.randomUUID();
  const dawn = makeNode('dawn', 'Image', {
    prompt: 'A lake at dawn',
    imageModel: 'morlavex-nano-banana-2',
  });
  await openProject(window, running.profile, { id, title: 'Dawn', nodes: [dawn] });
  await card('dawn').waitFor();
  const order = { targets: [{ nodeId: 'dawn' }], mode: 'targets_only' };
  await letAssistantCall({ name: 'queueNodes', input: order });
  await find('new-agent-generation-approve').waitFor();

  // The same card as the other window would leave it: finished and with its picture.
  const made = {
    ...dawn,
    status: 'success',
    resultUrl: picture,
    generationSettledAt: Date.now(),
  };
  // The revision that was read is handed back as the one expected, so this save builds on the
  // current state. The open window then still holds an older one.
  const { revision: expectedRevision, ...saved } = await askShell(window, 'get-workflow', {
    workflowId: id,
  });
  await askShell(window, 'save-workflow', { ...saved, expectedRevision, nodes: [made] });
  // The click that answers also brings this window to the front.
  await window.evaluate(`
    window.dispatchEvent(new Event('focus'));
    document.querySelector('[data-testid="new-agent-generation-approve"]').click();
  `);
  await find('new-agent-panel').getByText('This project was changed elsewhere').first().waitFor();
  // The yes was given to a card that already has its picture elsewhere, so nothing may be ordered.
  expect(await submissions(running.profile, 'A lake at dawn')).toBe(0);
  await window.getByRole('button', { name: 'Open that version' }).click();
  await card('dawn').locator('img').waitFor();
});

test('a card that the assistant adds below a row has its panel right below it, not at another card', async () => {
  const { window } = running.application;
  const result = { status: 'success', resultUrl: picture, resultAspectRatio: '3/2' } as const;
  const row = [0, 413, 826].map((x) => makeNode(`at ${x}`, 'Image', { x, ...result }));
  const viewport = { x: 60, y: 230, zoom: 1 };
  await openProject(window, running.profile, { title: 'Row', nodes: row, viewport });
  // Every move and zoom of the view is in this one transform, so comparing the text is enough to
  // tell whether it changed.
  const view = () =>
    window.evaluate(`document.querySelector('[data-canvas-world]').style.transform`);
  const before = await view();
  // The position is the one of the first card in the row, which is taken, so the new card has to
  // go elsewhere.
  const node = { clientRef: 'fox', type: 'Image', position: { x: 0, y: 0 }, prompt: 'A fox' };
  await letAssistantCall({ name: 'createNodes', input: { nodes: [node] } });
  const added = window.locator('[data-node-id^="agent-fox"] [data-testid="canvas-node-card"]');
  await added.waitFor();
  // Measures from the lower edge of the card to the top of the controls. A card at 300 that is 200
  // high with controls at 512 gives 12, and less than half a pixel of difference is allowed.
  const gap = async () => {
    const { y, height } = (await added.boundingBox())!;
    return (await find('node-controls').boundingBox())!.y - y - height;
  };
  await expect.poll(gap).toBeCloseTo(12, 0);

  expect(await view()).not.toBe(before);
  await find('new-agent-send-button').waitFor();
  // One undo has to take away the card and also bring back the view, which had moved to show it.
  await press('Control+z');
  await added.waitFor({ state: 'detached' });
  await expect.poll(view).toBe(before);
});

test('a card that the assistant makes again comes into view, unless somebody has moved that since', async () => {
  const { window } = running.application;
  const result = { status: 'success', resultUrl: picture, resultAspectRatio: '3/2' } as const;
  // At 3000 and zoom 1 the card begins far outside the window, so it is seen only if the view goes
  // there.
  const far = makeNode('far', 'Image', { x: 3000, prompt: 'A lake', ...result });
  const here = makeNode('here', 'Image', { prompt: 'A lake', ...result });
  const viewport = { x: 160, y: 160, zoom: 1 };
  await openProject(window, running.profile, { title: 'Far', nodes: [here, far], viewport });
  // Stops at the open question, so that the caller can move the view before saying yes.
  const makeAgain = async (prompt: string) => {
    const update = { nodeType: 'Image', target: { nodeId: 'far' }, patch: { prompt } };
    const order = { targets: [{ nodeId: 'far' }], mode: 'targets_only' };
    await letAssistantCall(
      { name: 'updateNodes', input: { updates: [update] } },
      { name: 'queueNodes', input: order },
    );
    await find('new-agent-generation-approve').waitFor();
  };
  const isSeen = async () => {
    // A card outside the view may not be drawn at all. all() then gives an empty list at once,
    // where a question for its box would wait. The width falls back to 0, which counts as not
    // seen.
    const [drawn] = await card('far').all();
    const { x = 0, width = 0 } = (await drawn?.boundingBox()) ?? {};
    const panel = await find('new-agent-panel').boundingBox();
    return width > 0 && x > 0 && x + width < panel!.x;
  };
  await makeAgain('A lake in red');
  await find('new-agent-generation-approve').click();
  await expect.poll(isSeen).toBe(true);
  await find('new-agent-send-button').waitFor();

  await makeAgain('A lake in blue');
  // Somebody moves the view between the order and the yes. From here on it is theirs, and the new
  // picture must not pull it back.
  await window.mouse.move(600, 700);
  await window.mouse.wheel(-3000, 0);
  await expect.poll(isSeen).toBe(false);
  await find('new-agent-generation-approve').click();
  await find('new-agent-send-button').waitFor();
  // Looked at when the run has ended, because a poll would already be content before the view had
  // a chance to move.
  expect(await isSeen()).toBe(false);
});

test('a card that is dropped on the panel is attached there, and stays in its place', async () => {
  const { window } = running.application;
  const result = { status: 'success', resultUrl: picture, resultAspectRatio: '3/2' } as const;
  const shown = makeNode('shown', 'Image', { title: 'Shown', ...result });
  const viewport = { x: 160, y: 160, zoom: 1 };
  await openProject(window, running.profile, { title: 'Shown', nodes: [shown], viewport });
  // Measured before the drag, since the card has to be in exactly this box again after it was
  // attached.
  const before = (await card('shown').boundingBox())!;
  const panel = await spotOf(find('new-agent-panel'));
  await drag(window, await spotOf(card('shown')), panel.x - 400, 0, 500);
  const attachments = find('new-agent-panel').getByTestId('agent-attachment-card');
  await expect.poll(() => attachments.allInnerTexts()).toEqual(['Shown']);
  await expect.poll(() => card('shown').boundingBox()).toEqual(before);
});
