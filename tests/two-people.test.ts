/*
 * Lets several people use one application window in turn and checks that what the first writes is
 * gone for the next. A function from `states` fills the window with text containing `HERS`,
 * `letNextPersonIn` changes the account, and the test then searches the texts, the dialogs, the
 * undo history and the count of submitted orders. The tests share `running`, so accounts,
 * submissions and stored entries pile up from one to the next. The storage test lives off that
 * pile and has to come after the others. The newcomers get an application of their own.
 */
import { describe, expect, onTestFinished, test } from 'vitest';
import { STORED_ENTRIES } from '../src/backend/kept-for-account.ts';
import { signInLink, signUp, startShell, submissions } from './kit/application.ts';
import { makeNode } from './kit/make-node.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true, hasProviders: true });
/** A word in everything that the first person writes. */
const HERS = 'Abelard';
/**
 * Counts the sign-ups, so that each run of `letNextPersonIn` gets an address of its own: person-1,
 * person-2 and so on. A repeated address would meet an account that exists already.
 */
let people = 0;

const { find } = running;
const press = (testId: string) => find(testId).click();

async function ask(message: string) {
  await press('ask-morly-button');
  await find('new-agent-prompt-input').fill(message);
  await press('new-agent-send-button');
  await press('new-agent-agree');
}

const letDrawingStall = (times: number) =>
  fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true, times }),
  });

async function makePicture() {
  // The stall has to be ordered before the button is pressed, or the picture could be finished
  // before the next person arrives. The poll below expects exactly 1, so no earlier state may have
  // submitted this prompt.
  await letDrawingStall(1);
  await find('canvas-background').dblclick({ position: { x: 400, y: 260 } });
  await press('context-menu-item-image');
  await find('node-prompt-input').fill(`${HERS} at sea`);
  await press('node-generate-button');
  await expect.poll(() => submissions(running.profile, `${HERS} at sea`)).toBe(1);
}

/** The states in which the first person can leave the window when the next one signs in. */
const states: Record<string, () => Promise<unknown>> = {
  // Whatever a state does, it has to leave `HERS` in a text or a field, because the test looks for
  // it before the person changes. Here both switches are pressed as well, so that the later checks
  // for `Request` and `false` have a changed setting to compare with.
  async 'a message to the assistant, which may spend without asking'() {
    await press('ask-morly-button');
    await press('new-agent-tool-permission-mode');
    await press('new-agent-deep-thinking-toggle');
    await find('new-agent-prompt-input').fill(`${HERS} needs a film`);
  },
  async 'a question of the assistant'() {
    await pasteNodes(running, makeNode('text', 'Text', { prompt: HERS }));
    await ask('sandbox:delete');
    // The approval has to be open before more is typed: the state consists of a pending question
    // together with an unsent answer.
    await find('new-agent-generation-approve').waitFor();
    await find('new-agent-prompt-input').fill(`${HERS} says no`);
  },
  async 'feedback with a picture'() {
    await press('account-button');
    await press('developer-mode-switch');
    await running.application.window.keyboard.press('Escape');
    await press('feedback-button');
    await find('feedback-message-input').fill(`${HERS} is angry`);
    // The wait for the file chooser starts before the click that opens it; started afterwards, it
    // could miss the event.
    const choosing = running.application.window.waitForEvent('filechooser');
    await press('feedback-add-screenshots');
    const buffer = Buffer.from('picture');
    await (await choosing).setFiles([{ name: `${HERS}.png`, mimeType: 'image/png', buffer }]);
    await find('feedback-screenshot').waitFor();
  },
  async 'a key that is being typed'() {
    await press('topbar-settings');
    await running.application.window.getByText('API Providers').click();
    await find('api-provider-key-fal').fill(`key-of-${HERS}`);
  },
  'a picture that is being made': makePicture,
  async 'pictures that wait for their turn'() {
    await find('topbar-title').dblclick();
    await find('topbar-title-input').fill(`The film of ${HERS}`);
    await running.application.window.keyboard.press('Enter');
    await letDrawingStall(5);
    const order = { prompt: `${HERS} at sea`, imageModel: 'morlavex-nano-banana-2' };
    const cards = Array.from({ length: 7 }, (_, card) =>
      makeNode(`card ${card}`, 'Image', { x: card * 30, ...order }),
    );
    // Counts from what is there already, since other states submit the same prompt. If one order
    // was sent earlier, `before` is 1 and the poll below waits for 6. Seven cards are ordered and
    // five stall, so two are still waiting when the person changes.
    const before = await submissions(running.profile, order.prompt);
    await pasteNodes(running, ...cards);
    await running.application.window.keyboard.press('Control+a');
    await find('canvas-node').last().click({ button: 'right' });
    await press('context-menu-item-generate');
    await expect.poll(() => submissions(running.profile, order.prompt)).toBe(before + 5);
  },
  async 'an edited picture'() {
    const resultUrl = '/library/images/lake.png';
    // Nothing is typed in this state, so the title has to carry `HERS`. The rotation leaves the
    // editor open with a change in it.
    const title = `${HERS}'s lake`;
    await pasteNodes(running, makeNode('lake', 'Image', { title, status: 'success', resultUrl }));
    await find('canvas-node').first().click({ button: 'right' });
    await press('context-menu-item-edit');
    await press('image-edit-rotate-right');
  },
};

/**
 * Runs in the page and answers with the last text that was written before the field disappeared.
 * The setter comes from the prototype, so a `value` property on the field itself is bypassed, and
 * the input event then announces the change. A text such as "Abelard 4 ends" closes with a word so
 * that it is not also found within "Abelard 40 ends". The typing goes on every 20 ms while the
 * event at 950 ms is sent.
 */
const TYPE_UNTIL_THE_END = `new Promise((answer) => {
  const { set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value');
  let words = '';
  const type = (count) => {
    const field = document.querySelector('[data-testid="text-node-input"]');
    if (!field) return answer(words);
    words = '${HERS} ' + count + ' ends';
    set.call(field, words);
    field.dispatchEvent(new Event('input', { bubbles: true }));
    setTimeout(type, 20, count + 1);
  };
  type(1);
  setTimeout(() => window.dispatchEvent(new Event('morlavex:managed-usage-updated')), 950);
})`;

/** All texts in the window, including those in fields. */
const words = () =>
  running.application.window.evaluate(`[
    document.body.innerText,
    ...[...document.querySelectorAll('input, textarea')].map((field) => field.value),
  ].join('\\n')`);

/** Signs the next person in with a link from the browser, which works in every state. */
async function followLink({ application, profile }: typeof running, email: string) {
  const { link } = await signInLink(profile, email);
  const second = startShell(profile, link);
  // Registered right after the start, so that the second process is also ended when one of the
  // following steps fails.
  onTestFinished(() => void second.kill('SIGKILL'));
  await application.window.getByTestId('offered-sign-in-accept').click();
  await application.window.getByTestId('offered-sign-in').waitFor({ state: 'detached' });
}

async function letNextPersonIn() {
  const { window } = running.application;
  people += 1;
  const email = `person-${people}@example.com`;
  // An open modal dialog makes the rest of the page inert, so the account button could not be
  // clicked. The link gets round that and leaves the dialog open up to the change of person, which
  // is the case to be tested.
  if (await window.locator('dialog:modal').count()) await followLink(running, email);
  else {
    await press('account-button');
    await press('sign-out');
    await signUp(window, email);
  }
  await find('empty-hint').waitFor();
  return email;
}

test.each(Object.entries(states))('nothing is left of %s', async (_state, begin) => {
  await begin();
  // Without this, a state that failed to write anything would pass the checks for absence below.
  expect(await words()).toContain(HERS);
  // Taken before the person changes and compared at the very end: orders still waiting in a queue
  // must not be sent on behalf of the next person.
  const ordered = await submissions(running.profile, `${HERS} at sea`);

  const email = await letNextPersonIn();
  expect(await words()).not.toContain(HERS);
  // These views could stay open without showing `HERS`, so they are looked for by their test ids.
  for (const view of ['image-edit-modal', 'api-provider-modal', 'new-agent-generation-approve']) {
    expect(await find(view).count(), view).toBe(0);
  }

  // An emptied canvas is not enough: the undo history must not bring the earlier cards back
  // either.
  await running.application.window.keyboard.press('Control+z');
  expect(await words()).not.toContain(HERS);
  await press('ask-morly-button');
  expect(await find('new-agent-prompt-input').innerText()).toBe('');
  expect(await find('new-agent-tool-permission-mode').innerText()).toBe('Request');
  expect(await find('new-agent-deep-thinking-toggle').getAttribute('aria-pressed')).toBe('false');
  await running.application.window.keyboard.press('Escape');
  await press('topbar-settings');
  await running.application.window.getByText('API Providers').click();
  expect(await find('api-provider-key-fal').inputValue()).toBe('');
  await press('api-provider-close');
  // The next person may not have this button, so the form is checked where it can be opened.
  if (await find('feedback-button').count()) {
    await press('feedback-button');
    expect(await find('feedback-message-input').inputValue()).toBe('');
    expect(await find('feedback-screenshot').count()).toBe(0);
    await press('feedback-minimize');
  }
  await press('account-button');
  await find('account-email').getByText(email).waitFor();
  await running.application.window.keyboard.press('Escape');
  expect(await words()).not.toContain(HERS);
  expect(await submissions(running.profile, `${HERS} at sea`)).toBe(ordered);
});

test('whoever’s session ends by itself finds the last words again, and nobody else does', async () => {
  const { window } = running.application;
  await press('account-button');
  await press('sign-out');
  await signUp(window, 'grace@example.com');
  await pasteNodes(running, makeNode('text', 'Text', { prompt: 'To whoever finds this' }));
  // The card has to be saved before the faults are set, so that what is at stake afterwards is the
  // typing alone.
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  const { cloud } = running.profile;
  // Both faults are needed: one refuses the session, the other refuses to renew the token, so the
  // application cannot quietly recover.
  for (const fault of [
    { route: 'POST /auth/firebase/session', status: 401 },
    {
      route: 'POST /securetoken.googleapis.com/v1/token',
      status: 400,
      message: 'TOKEN_EXPIRED',
      times: 2,
    },
  ]) {
    await fetch(`${cloud.url}/sandbox/faults`, { method: 'POST', body: JSON.stringify(fault) });
  }
  // Types until the sign-in screen takes the field away.
  const typed = await window.evaluate(TYPE_UNTIL_THE_END);
  // Someone else uses the window between the two sessions, so the words must be kept for their
  // writer and stay hidden here.
  await signUp(window, 'eve@example.com');
  await find('empty-hint').waitFor();
  expect(await words()).not.toContain(HERS);
  await press('account-button');
  await press('sign-out');
  await window.getByLabel('Email').fill('grace@example.com');
  await window.getByLabel('Password').fill('lovelace');
  await press('sign-in-submit');
  await expect.poll(words).toContain(typed);
});

test('the browser’s storage holds nothing that belongs to nobody', async () => {
  const stored = (await running.application.window.evaluate(
    'Object.entries({ ...localStorage })',
  )) as [string, string][];
  // Answers with the owner noted for the first prefix that fits the key, or with undefined if none
  // does.
  const belongs = (key: string) =>
    Object.entries(STORED_ENTRIES).find(([start]) => key.startsWith(start))?.[1];
  expect(stored.length).toBeGreaterThan(5);
  // The entries of the sign-in service are its own concern.
  const unknown = stored.filter(([key]) => !belongs(key) && !key.startsWith('firebase:'));
  expect(unknown.map(([key]) => key)).toEqual([]);
  // An entry may hold her words if its key names the account. Entries of the sign-in service have
  // no owner here, so they are searched too.
  const told = stored.filter(
    ([key, value]) => belongs(key) !== 'account in key' && value.includes(HERS),
  );
  expect(told).toEqual([]);
});

describe('newcomers', () => {
  const newcomers = runApplication({ isSignedIn: true, isNewcomer: true });

  test('each have their lesson from its beginning', async () => {
    const { window } = newcomers.application;
    const card = window.getByTestId('onboarding-coachmark');
    const welcome = card.getByText('Make your first AI shot in five minutes');
    await welcome.waitFor();
    await card.getByRole('button', { name: 'Start', exact: true }).click();
    // The lesson has to move past its first step; otherwise the welcome found after the change
    // could be the one that was there before.
    await welcome.waitFor({ state: 'detached' });
    await followLink(newcomers, 'bob@example.com');
    await welcome.waitFor();
  });
});
