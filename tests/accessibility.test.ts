/*
 * Drives one application through its screens with Playwright and looks for accessibility barriers
 * on each. A test hands walkThrough a record of named places; each is opened, searched and closed
 * again, and the test expects an empty list at the end. The tests share the application and build
 * on one another: the first signs in, and the canvas filled for one is used again beside the
 * assistant. The last test breaks the project folder and the window itself, so it has to stay
 * last.
 */
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { NodePatch, NodeType, WorkflowNode } from '../shared/workflow-node.ts';
import { drawClips } from './fixtures/draw-clips.ts';
import { drawPictures } from './fixtures/draw-pictures.ts';
import { clipPath, picturePath, soundPath } from './fixtures/pictures.ts';
import { startShell, submitSignUp } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { findBarriers } from './kit/axe.ts';
import { makeNode } from './kit/make-node.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({
  isShared: true,
  hasProviders: true,
  prepare: ({ env }) => {
    env.MORLAVEX_SANDBOX_MICROPHONE = '1';
  },
});

/**
 * Takes the first match because several elements can share a test id, as cards do. A click on more
 * than one match would fail in Playwright's strict mode.
 */
const find = (testId: string) => running.application.window.getByTestId(testId).first();
const press = (testId: string) => find(testId).click();
const key = (name: string) => running.application.window.keyboard.press(name);

/** Presses one after the other, and waits for the last to be there. */
const open =
  (...testIds: string[]) =>
  async () => {
    // For example, open('topbar-zoom', 'topbar-zoom-100') clicks the first and only waits for the
    // second, so the preset isn't chosen. With a single id nothing is pressed.
    for (const testId of testIds.slice(0, -1)) await press(testId);
    await find(testIds.at(-1) as string).waitFor();
  };

/** Goes to one place after the other, each time from a window in which nothing is open. */
async function walkThrough(places: Record<string, () => Promise<unknown>>) {
  // Barriers are collected rather than thrown, so one run names all the places that have some.
  const barriers: string[] = [];
  // Places are visited in the order in which they are written. That matters, since some rely on
  // what an earlier one left behind.
  for (const [place, go] of Object.entries(places)) {
    await go();
    for (const barrier of await findBarriers(running.application.window)) {
      barriers.push(`${place}: ${barrier}`);
    }
    // Asked after each place, though only some open the provider settings. isVisible answers at
    // once and doesn't wait for the button to appear.
    if (await find('api-provider-close').isVisible()) await press('api-provider-close');
    // What is written, the menu around it, and what is selected.
    for (const name of ['Escape', 'Escape', 'Escape']) await key(name);
  }
  return barriers;
}

/**
 * Tells a sandbox server to treat a route badly, for instance with a status of 500. Callers await
 * it so that the fault is in place before the request that should meet it.
 */
const misbehave = ({ url }: { url: string }, fault: object) =>
  fetch(`${url}/sandbox/faults`, { method: 'POST', body: JSON.stringify(fault) });

test('nothing stops anybody on the way in', async () => {
  const { window } = running.application;
  const { cloud } = running.profile;
  const barriers = await walkThrough({
    'signing in': open('sign-in-submit'),
    'signing up': open('sign-in-switch', 'sign-in-submit'),
    'a wrong password': async () => {
      // The place before switched the form to signing up; the same switch leads back.
      await press('sign-in-switch');
      await window.getByLabel('Email').fill('ada@example.com');
      await window.getByLabel('Password').fill('babbage');
      await open('sign-in-submit', 'sign-in-notice')();
    },
    'an account that does not load': async () => {
      // Has to come before the sign-up, whose session request then gets a 500 and leaves the retry
      // button to look at.
      await misbehave(cloud, { route: 'POST /auth/firebase/session', status: 500 });
      await submitSignUp(window);
      await find('sign-in-retry').waitFor();
    },
  });
  // Retrying must now succeed. It also leaves the shared application signed in, which the
  // following tests need.
  await open('sign-in-retry', 'canvas')();
  expect(barriers).toEqual([]);
}, 120_000);

test('nothing stops anybody around the canvas', async () => {
  const { window } = running.application;
  // Meant for 'a refused key' further down. The place after that validates again and waits for the
  // delete button, so it counts on the refusal being over by then.
  await running.providers.misbehave('GET /openai/v1/models', { status: 401 });
  const barriers = await walkThrough({
    'the empty canvas': open('empty-hint'),
    'the menu of the canvas': async () => {
      await window.mouse.click(700, 300, { button: 'right' });
      // Hovering opens the submenu. Waiting for an entry in it makes sure that both menus are
      // drawn before the search for barriers.
      await find('context-menu-item-more-nodes').hover();
      await find('context-menu-item-text').waitFor();
    },
    'the menu of a double click': () => window.mouse.dblclick(700, 300),
    'the node library': open('toolbar-add', 'node-library-item-image-node'),
    'the account': open('account-button', 'sign-out'),
    'the settings of appearance': open(
      'account-button',
      'account-tab-appearance',
      'tile-pulse-beam',
    ),
    'the settings of sounds': open('account-button', 'account-tab-sounds', 'menuOpen-sound'),
    'the settings of usage': open('account-button', 'account-tab-usage', 'managed-usage-panel'),
    'the settings of balance': open('account-button', 'account-tab-balance', 'no-balances'),
    'the settings of logs': open('account-button', 'account-tab-logs', 'clear-logs'),
    'the settings of updates': open('account-button', 'account-tab-updates', 'check-for-updates'),
    'the empty queue': open('queue-history-button', 'queue-history-empty'),
    'an empty history': async () => {
      await press('toolbar-history');
      await window.getByText('No images found').waitFor();
    },
    'the zoom': open('topbar-zoom', 'topbar-zoom-100'),
    'the settings': open('topbar-settings', 'topbar-settings-save'),
    'no projects': async () => {
      await press('topbar-projects');
      await window.getByText('No recent projects').waitFor();
    },
    'touch mode': open('topbar-settings', 'topbar-settings-touch-mode', 'topbar-touch-select'),
    'selecting by touch': open('topbar-touch-select'),
    'the title': async () => {
      await find('topbar-title').dblclick();
      await find('topbar-title-input').waitFor();
    },
    'a refused key': async () => {
      await open('topbar-settings', 'topbar-settings-api', 'api-provider-key-openai')();
      await find('api-provider-key-openai').fill('sk-1234');
      await press('api-provider-validate-openai');
      // The pattern matches any character, so an error element that is still empty doesn't count.
      await find('api-provider-error-openai').getByText(/./).waitFor();
    },
    'a connected provider': open(
      'topbar-settings',
      'topbar-settings-api',
      'api-provider-validate-openai',
      'api-provider-delete-openai',
    ),
    'outside agents': async () => {
      await open('topbar-settings', 'topbar-settings-mcp', 'mcp-connect-switch-codex')();
      await press('mcp-connect-agent-codex');
      await find('mcp-connect-status').getByText(/./).waitFor();
    },
    'the way for outside agents': open(
      'topbar-settings',
      'topbar-settings-mcp',
      'mcp-connect-details',
      'mcp-connect-replace',
      'mcp-connect-replace-now',
    ),
    'a link that nobody asked for': async () => {
      // Starts the application a second time on the same profile with a sign-in link. The notice
      // is expected in the first window, where find looks.
      const second = startShell(running.profile, 'morlavex-dev://auth?customToken=a');
      // Runs whether the test passes or fails, so the second process doesn't outlive it.
      onTestFinished(() => void second.kill('SIGKILL'));
      await find('unasked-sign-in').waitFor();
    },
  });
  expect(barriers).toEqual([]);
}, 180_000);

// Tests the search itself: if findBarriers stopped finding anything, the other tests would still
// pass with their empty lists.
test('what stops people is found: a button without a name, and words that a bright picture would drown', async () => {
  const { window } = running.application;
  // On solid rgb(17 17 17) this grey has a contrast of about 6.6. With white shining through the
  // remaining 25 percent, the ground becomes about rgb(77 77 77) and the contrast falls to about
  // 3, below the 4.5 that WCAG asks for normal text.
  const glass = 'position: fixed; top: 40%; color: #999; background: rgb(17 17 17 / 75%)';
  const dialog = `<dialog open style="${glass}">Words<button></button></dialog>`;
  // The script is passed as text, so JSON.stringify turns the markup into a quoted literal within
  // it.
  await window.evaluate(`document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(dialog)})`);
  const barriers = await findBarriers(window);
  // Removed before the expectation, so that a failure doesn't leave the dialog in the shared
  // window.
  await window.evaluate('document.body.lastElementChild.remove()');
  // A barrier begins with the id of its rule, followed by ' | '. The set folds several hits of one
  // rule into one.
  const rules = new Set(barriers.map((barrier) => barrier.split(' | ')[0]));
  expect([...rules].sort()).toEqual(['button-name', 'color-contrast']);
});

/**
 * The size of 900 by 600 agrees with the aspect ratio of 3/2.
 */
const picture = (name: string): NodePatch => ({
  status: 'success',
  resultUrl: picturePath(name, 900, 600),
  resultAspectRatio: '3/2',
});

/**
 * Nodes by id; parentIds and groupId refer to these keys, and so do the places in the tests. Those
 * called failed, running or queued only get into that state in openCanvas.
 */
const shown: Record<string, [NodeType, NodePatch?]> = {
  text: ['Text'],
  written: ['Text', { textMode: 'editing', prompt: 'Lanterns on the lake' }],
  lost: ['Image', picture('missing')],
  image: ['Image'],
  several: [
    'Image',
    { ...picture('dusk'), resultUrls: ['dusk', 'dawn'].map((name) => picturePath(name, 900, 600)) },
  ],
  uploaded: ['Image', { ...picture('noon'), isUploadedAsset: true }],
  video: ['Video', { parentIds: ['several', 'uploaded'] }],
  clip: ['Video', { status: 'success', resultUrl: clipPath('lake', 640, 360) }],
  still: [
    'Image',
    {
      parentIds: ['clip'],
      selectedVideoFrameUrl: picturePath('lake', 640, 360),
      selectedVideoFrameTime: 1,
      selectedVideoFrameSourceNodeId: 'clip',
    },
  ],
  silent: ['Audio'],
  sound: ['Audio', { status: 'success', resultUrl: soundPath('rain'), title: 'Rain' }],
  made: ['Image', { prompt: 'A fox' }],
  failed: ['Image', { prompt: 'A fox' }],
  'failed again': ['Image', { ...picture('night'), prompt: 'A fox' }],
  running: ['Image', { prompt: 'A fox' }],
  'running again': ['Image', { ...picture('hills'), prompt: 'A fox' }],
  queued: ['Image', { prompt: 'A fox' }],
  fed: ['Image', { parentIds: ['several', 'uploaded', 'written'] }],
  first: ['Text', { groupId: 'pair' }],
  second: ['Text', { groupId: 'pair' }],
  style: ['Style', { ...picture('ink'), title: 'Ink' }],
};

/**
 * Fills columns of three from top to bottom: index 4 gives x 500 and y 420.
 */
const nodes: WorkflowNode[] = Object.entries(shown).map(([id, [type, fields]], index) =>
  makeNode(id, type, { x: Math.floor(index / 3) * 500, y: (index % 3) * 420, ...fields }),
);

/**
 * The id is quoted in the selector because some ids, such as 'failed again', contain a space.
 */
const nodeOf = (id: string) =>
  running.application.window.locator(`[data-testid="canvas-node"][data-node-id="${id}"]`);

/**
 * Playwright clicks the middle of an element unless told otherwise. This keeps the click near the
 * upper left corner of the card.
 */
const corner = { position: { x: 40, y: 30 } };
const select = (id: string) => nodeOf(id).getByTestId('canvas-node-card').click(corner);
const openMenu = (id: string) =>
  nodeOf(id)
    .getByTestId('canvas-node-card')
    .click({ ...corner, button: 'right' });

/**
 * Selects the node first, then follows the ids as open does. With further ids the panel itself is
 * clicked too, since only the last is merely waited for; inPanel('image') just waits for the
 * panel.
 */
const inPanel =
  (id: string, ...testIds: string[]) =>
  async () => {
    await select(id);
    await open('node-controls', ...testIds)();
  };

/** Saves a canvas with a node of each kind and opens it; then some fail, run and wait. */
async function openCanvas() {
  const { window } = running.application;
  const { libraryDir, gateway } = running.profile;
  // The files are drawn before the canvas is opened, because the nodes already point to them.
  await drawPictures(libraryDir, nodes);
  await drawClips(libraryDir, nodes);
  const groups = [{ id: 'pair', label: 'A pair', nodeIds: ['first', 'second'] }];
  // The 21 nodes make seven columns, whose left edges span 3000 units. At a zoom of 0.4 that is
  // 1200 pixels.
  const project = { title: 'Lanterns', nodes, groups, viewport: { x: 60, y: 80, zoom: 0.4 } };
  await askShell(window, 'save-workflow', project);
  await press('topbar-projects');
  await window.getByRole('button', { name: 'Lanterns' }).first().click();

  // Generates on one node and waits until its card shows the outcome. A fault is set right before,
  // so that this node's request is the one to meet it.
  const generate = async (id: string, outcome: (card: Locator) => Locator, fault?: object) => {
    const route = 'POST /v1/images/generations';
    if (fault) await misbehave(gateway, { route, ...fault });
    // The panel is already there when it is named again at the end. It stands last so that the
    // generate button is pressed and not just waited for.
    await inPanel(id, 'node-generate-button', 'node-controls')();
    await outcome(nodeOf(id)).waitFor();
    await key('Escape');
    await key('Escape');
  };
  await generate('made', (card) => card.getByAltText('Generated'));
  for (const id of ['failed', 'failed again']) {
    const refusal = { status: 400, message: 'The prompt was refused.' };
    await generate(id, (card) => card.getByTestId('node-failure'), refusal);
  }
  for (const id of ['running', 'running again']) {
    // A stalled request gets no result, so the loader is still on the card when the places are
    // visited.
    await generate(id, (card) => card.getByTestId('generation-loader'), { stall: true });
  }
  // Comes last, while the stalled generations are still under way.
  await nodeOf('queued').getByTestId('node-queue-button').click();
}

test('nothing stops anybody on the canvas', async () => {
  const { window } = running.application;
  await openCanvas();
  const barriers = await walkThrough({
    'cards in every state': open('queue-alert-indicator'),
    'cards that are selected': () => key('Control+a'),
    'a question on a card': () => nodeOf('running').getByTestId('generation-cancel').click(),
    'the moment of a still': open('freeze-frame-edit', 'freeze-frame-time'),
    'the name of a card': () => nodeOf('text').getByTestId('node-title').dblclick(),
    'the panel of a picture': inPanel('image'),
    'the panel of a clip': inPanel('video'),
    'the panel of a failure': inPanel('failed', 'node-error-report'),
    'a style that is gone from the library': async () => {
      await select('style');
      await nodeOf('style').getByTestId('reference-edit').click();
      await open('reference-edit-save', 'reference-edit-trouble')();
    },
    'the shape of a picture': inPanel('image', 'node-aspect-ratio', 'node-aspect-ratio-1:1'),
    'the models': inPanel(
      ...(['image', 'node-model-picker', 'model-picker-provider-openai'] as const),
      'model-picker-option-openai-gpt-image-2',
    ),
    'a favorite model': async () => {
      await inPanel('image', 'node-model-picker', 'model-picker-provider-openai')();
      // The line before only waited for this provider, so it is pressed here.
      await press('model-picker-provider-openai');
      await find('model-picker-option-openai-gpt-image-2').hover();
      await press('model-picker-favorite-openai-gpt-image-2');
      await key('Escape');
      await key('Escape');
      // Opens the picker without selecting the node again, so the two Escapes before must leave
      // the panel up. A favorite is listed under an id of its own.
      await open('node-model-picker', 'model-picker-option-favorite-gpt-image-2')();
    },
    'what a prompt can name': async () => {
      await inPanel('video')();
      // Typed rather than filled, so that the field gets the key events of a real slash.
      await find('node-prompt-input').pressSequentially('/');
      await find('asset-mention-menu').waitFor();
    },
    'a dictated prompt': inPanel('image', 'node-voice-input-button', 'voice-waveform'),
    'the menu of a node': async () => {
      await openMenu('several');
      await find('context-menu-item-save-to-device').hover();
      await find('context-menu-item-this-item').waitFor();
    },
    'what a clip can become': async () => {
      await select('clip');
      await nodeOf('clip').getByTestId('node-connector-right').click();
      await find('context-menu-item-freeze-frame').waitFor();
    },
    'the menu of a selection': async () => {
      // With all nodes selected first, the menu opened on one of them is that of the selection.
      await key('Control+a');
      await openMenu('several');
    },
    'the models of a selection': async () => {
      await key('Control+a');
      await open('selection-model-picker', 'selection-model-search')();
    },
    'the queue': open('queue-history-button', 'queue-history-list'),
    'the history': open('toolbar-history', 'history-item'),
    'a picture that may go': async () => {
      await open('toolbar-history', 'history-item')();
      await find('history-item').hover();
      // The question is waited for but not answered, so the picture stays for later places.
      await open('history-delete', 'history-delete-question')();
    },
    'the assets': open('toolbar-asset-library', 'asset-tab-style'),
    'a new asset': async () => {
      await openMenu('several');
      await open('context-menu-item-create-asset', 'create-asset-key')();
      await open('create-asset-category-button', 'create-asset-category-style')();
    },
    'a blueprint': async () => {
      await press('group-label');
      await openMenu('first');
      await press('context-menu-item-save-blueprint');
      // Waits for the alert before opening the list, which needs the new blueprint to show a use
      // button. The next place renames the same blueprint.
      await find('alert').waitFor();
      await open('toolbar-blueprint', 'blueprint-use-button')();
    },
    'the name of a blueprint': open('toolbar-blueprint', 'blueprint-rename', 'blueprint-name'),
    'a picture over the whole window': async () => {
      // This node holds two pictures, dusk and dawn, so the viewer has a next one to offer.
      await nodeOf('several').getByTestId('canvas-node-card').dblclick(corner);
      await find('media-viewer-next').waitFor();
    },
    'the projects': open('topbar-projects', 'project-row'),
    'the accounts of a project': async () => {
      await open('topbar-projects', 'project-row')();
      await find('project-row').hover();
      await press('project-move');
      await window.getByText('No accounts without access').waitFor();
    },
    'a project that may go': async () => {
      await open('topbar-projects', 'project-row')();
      await find('project-row').hover();
      // Left unanswered like the question in the history, so the project isn't deleted.
      await open('project-delete', 'project-delete-question')();
    },
    'an empty part of the canvas': async () => {
      // The wheel acts on what lies under the pointer, so the pointer is first put over the
      // canvas. Turning by 9000 then leaves the nodes far behind.
      await window.mouse.move(700, 700);
      await window.mouse.wheel(0, 9000);
      await find('away-notice').waitFor();
    },
  });
  // Brings the nodes back into view for the test beside the assistant. It stands before the
  // expectation, so it happens even when barriers were found.
  await window.getByText('Back to Workflow').click();
  expect(barriers).toEqual([]);
}, 240_000);

test('nothing stops anybody beside the assistant', async () => {
  const { window } = running.application;
  const words = () => find('new-agent-prompt-input');
  // Opens the assistant each time, because walkThrough closes it between places. The words after
  // 'sandbox:' choose what comes back, such as an answer, a deletion to approve or a failure.
  const say = async (message: string) => {
    await press('ask-morly-button');
    await words().fill(message);
    await press('new-agent-send-button');
  };
  const barriers = await walkThrough({
    'no conversation': open('ask-morly-button', 'new-agent-prompt-input'),
    'an agreement': async () => {
      await say('sandbox:answer');
      await find('new-agent-agree').waitFor();
    },
    'an answer': async () => {
      // The agreement was left open by the place before and must still be there when the assistant
      // is opened again.
      await open('ask-morly-button', 'new-agent-agree')();
      await press('new-agent-agree');
      await window.getByText('Mind the storm drain.').waitFor();
      // The send button is back once the answer has ended.
      await find('new-agent-send-button').waitFor();
      await window.getByText('Mind the storm drain.').hover();
    },
    'nodes that are to be deleted': async () => {
      await say('sandbox:delete');
      await find('new-agent-generation-approve').waitFor();
    },
    'a step that was taken': async () => {
      await open('ask-morly-button', 'new-agent-generation-reject')();
      // Rejected rather than approved, so the nodes stay. 'what is attached' further down opens
      // the menu of one of them.
      await press('new-agent-generation-reject');
      await find('new-agent-send-button').waitFor();
      await window.getByRole('button', { name: 'Deleting nodes' }).click();
    },
    'a failure': async () => {
      await say('sandbox:blocked');
      await find('new-agent-error').waitFor();
    },
    'a message that is said anew': async () => {
      await press('ask-morly-button');
      // This message was sent by the place before, so the two can't be swapped.
      await window.getByText('sandbox:blocked').hover();
      await press('agent-edit-message');
      await find('agent-edit-input').waitFor();
    },
    'the models that a message can name': async () => {
      await press('ask-morly-button');
      await words().fill('With /');
      await find('agent-model-tag-option').waitFor();
      await key('Enter');
      // The first menu has to be gone, or the wait at the end could be met by it instead of the
      // second one.
      await find('agent-model-tag-option').waitFor({ state: 'detached' });
      // The cursor stands behind the name only once that is drawn.
      await window.waitForTimeout(200);
      // Pressing adds the slash at the cursor, whereas fill would replace the text along with the
      // name just chosen.
      await words().press('/');
      await find('agent-model-tag-option').waitFor();
    },
    'what is attached': async () => {
      await key('Control+a');
      await openMenu('several');
      await press('context-menu-item-add-to-chat');
      await find('agent-attachment-card').waitFor();
    },
    'a dictated message': async () => {
      await press('ask-morly-button');
      await open('new-agent-voice-input', 'voice-waveform')();
    },
    'the models that think': open(
      'ask-morly-button',
      'new-agent-agent-model',
      'new-agent-agent-model-option',
    ),
    'earlier conversations': open(
      'ask-morly-button',
      'new-agent-history-button',
      'new-agent-history-entry',
    ),
  });
  expect(barriers).toEqual([]);
}, 180_000);

test('nothing stops anybody when something went wrong', async () => {
  const { window } = running.application;
  const projects = join(running.profile.libraryDir, 'workflows');
  // An empty file takes the place of the folder, so nothing can be written beneath that path. It
  // isn't put back, which is one reason why this test comes last.
  renameSync(projects, `${projects}-gone`);
  writeFileSync(projects, '');
  const barriers = await walkThrough({
    'a canvas that cannot be saved': async () => {
      // The new title is the change that the application then fails to save. It stays unsaved,
      // which the next place needs for its dialog.
      await find('topbar-title').dblclick();
      await find('topbar-title-input').fill('Foxes');
      await key('Enter');
      await find('save-trouble').waitFor();
    },
    'unsaved changes': open(
      'topbar-settings',
      'topbar-settings-new',
      'topbar-new-save-and-new',
      'dialog-trouble',
    ),
    'a window that fails': async () => {
      // An init script runs on the next load before the page's own scripts, so the patched method
      // is there when the canvas is drawn. The outer braces keep the constant out of the global
      // scope. The patch stays for later loads too, so no place can follow this one.
      await window.addInitScript(`{
        const { setAttribute } = Element.prototype;
        Element.prototype.setAttribute = function (name, value) {
          if (value === 'canvas-background') throw new Error('A fault');
          return setAttribute.call(this, name, value);
        };
      }`);
      // The timeout lets evaluate return first. Reloading at once could destroy the page's context
      // while the call still waits for its result.
      await window.evaluate('setTimeout(() => location.reload())');
      await find('reload-window').waitFor();
    },
  });
  expect(barriers).toEqual([]);
}, 120_000);
