/*
 * Follows people through whole conversations with the assistant: they attach files, close the
 * application in the middle of a run, sign out, edit, come back after a week and dictate. One
 * application serves the tests in turn, but each begins with a new account, so no conversation is
 * carried over. The helpers look up the running application whenever they are called, so a test
 * may stop it and put a new one in its place. Pictures that were ordered are counted in the
 * profile, which outlives both the accounts and the restarts.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { drawClips } from './fixtures/draw-clips.ts';
import { clipPath } from './fixtures/pictures.ts';
import { addCard } from './kit/add-card.ts';
import { startApplication, submissions } from './kit/application.ts';
import { makeNode } from './kit/make-node.ts';
import { signUpAnew } from './kit/new-account.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';
import { openEar } from './kit/spoken-words.ts';

const PATIENCE = { timeout: 60_000 };
const running = runApplication({
  isShared: true,
  prepare({ env, folder }) {
    // A test writes the paths to this file before it presses the upload button, and they stand for
    // what a person would choose in the dialog.
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
    env.MORLAVEX_SANDBOX_MICROPHONE = '1';
  },
});

/**
 * Kept so that a test can sign in again as the same person.
 */
let email: string;
beforeEach(async () => {
  email = await signUpAnew(running.application.window);
});

const { find } = running;
/**
 * Waits until the element has the keys, since the focus may move a moment after the step that
 * causes it.
 */
const focused = (testId: string) =>
  running.application.window.locator(`[data-testid="${testId}"]:focus`).waitFor();
/**
 * One key after the other, as each may move the focus that the next one depends on.
 */
const press = async (...keys: string[]) => {
  for (const key of keys) await running.application.window.keyboard.press(key);
};
const answer = () => running.application.window.getByRole('log');
/**
 * The send button is there when no run is going on, so its return marks the end of an answer.
 */
const atRest = () => find('new-agent-send-button').waitFor(PATIENCE);

/**
 * Several tests order this same picture in one profile. They take the count before and expect one
 * more, not a fixed number.
 */
const boats = () => submissions(running.profile, 'A paper boat in the rain');

async function ask(words: string) {
  await find('new-agent-prompt-input').fill(words);
  await find('new-agent-send-button').click();
}

test('a question about a document and a clip is answered from what is in them', async () => {
  const { folder } = running.profile;
  const clip = makeNode('clip', 'Video', { resultUrl: clipPath('lake', 640, 360) });
  await drawClips(folder, [clip]);
  const script = join(folder, 'script.md');
  writeFileSync(script, 'The boat is called *Marigold*.');
  // The address of the clip begins with /library/, while on the disk it lies directly in the
  // folder. Without that beginning the rest is its path there.
  const filePaths = [script, join(folder, clip.resultUrl!.replace('/library/', ''))];
  writeFileSync(join(folder, 'dialogs'), JSON.stringify({ filePaths }));

  await addCard(running.application.window, { type: 'text' });
  await find('ask-morly-button').click();
  await find('new-agent-document-upload').click();
  await focused('new-agent-prompt-input');
  const cards = find('agent-attachment-card');
  await cards.nth(1).waitFor(PATIENCE);
  await ask('What is this about? sandbox:attached');
  await find('new-agent-agree').click();
  await focused('new-agent-prompt-input');
  await answer().getByText('The boat is called Marigold.').waitFor(PATIENCE);
  await answer().getByText('received your media').waitFor();
  // They went along with the message.
  await expect.poll(() => answer().getByTestId('agent-attachment-card').count()).toBe(2);
  // This counts the cards in the whole window. Two in the conversation and two in all means that
  // none is left at the field.
  await expect.poll(() => cards.count()).toBe(2);

  // A file that is dropped on the button waits in the newest conversation, which opens with it.
  const { window } = running.application;
  // The message was written in the first project, so another canvas is opened and the first one
  // chosen again before the file is dropped.
  await find('new-agent-close').click();
  await openNewCanvas(window);
  await find('topbar-projects').click();
  await find('project-row').first().getByRole('button').first().click();
  await find('canvas-node').waitFor();
  await dropFile('ask-morly-button', 'scene.md', 'Rain on the harbour.');
  await answer().getByText('The boat is called Marigold.').waitFor(PATIENCE);
  await cards.getByText('scene').waitFor(PATIENCE);
});

/** Drops a text file on an element. */
const dropFile = (testId: string, name: string, words: string) =>
  running.application.window.evaluate(`(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([${JSON.stringify(words)}], ${JSON.stringify(name)}));
    const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
    document.querySelector('[data-testid="${testId}"]').dispatchEvent(drop);
  })()`);

test('a message waits for the file that is still being read, unless its writer goes on', async () => {
  const { window } = running.application;
  // The request that reads the file is held until read is called. The test decides how long the
  // file takes and depends on no timing.
  const { promise: isRead, resolve: read } = Promise.withResolvers<void>();
  await window.route('**/documents?*', async (route) => {
    await isRead;
    await route.continue();
  });
  await find('ask-morly-button').click();
  await dropFile('new-agent-prompt-input', 'scene.md', 'Rain on the harbour.');
  await find('new-agent-prompt-input').fill('What is it about? sandbox:attached');
  await press('Enter');
  await find('new-agent-waits-for-file').waitFor();
  // A key typed into the waiting message takes it back, which is seen by the send button. The next
  // Enter makes it wait again.
  await press('Space');
  await find('new-agent-send-button').waitFor();
  await press('Enter');
  await find('new-agent-waits-for-file').waitFor();
  // Nothing may have gone into the conversation before the file is read, neither by the first
  // Enter nor by the second.
  expect(await answer().innerText()).toBe('');
  read();
  await find('new-agent-agree').click();
  await answer().getByText('Rain on the harbour.').waitFor(PATIENCE);
  await answer().getByTestId('agent-attachment-card').getByText('scene').waitFor();
  // The application is shared with the tests that follow, and their files must not run into this
  // route.
  await window.unroute('**/documents?*');
});

test('a run goes on after the application was closed in its middle, and makes its picture once; the unsent message is still there', async () => {
  const before = await boats();
  await find('ask-morly-button').click();
  await ask('sandbox:one-picture');
  await find('new-agent-agree').click();
  await find('new-agent-generation-approve').waitFor(PATIENCE);
  await find('new-agent-prompt-input').fill('Then the same boat at night');
  // At this moment two things are open: a question that nobody has answered, and a message that
  // nobody has sent. Both have to be found again after the start.
  await running.application.stop();

  // The new application takes the place of the old one in running, because find and the other
  // helpers reach the window through it.
  running.application = await startApplication(running.profile);
  await find('canvas-node').waitFor(PATIENCE);
  // The question is seen before anybody opens the panel.
  await find('ask-morly-questions').waitFor(PATIENCE);
  await find('ask-morly-button').click();
  await find('new-agent-prompt-input').getByText('Then the same boat at night').waitFor();
  await find('new-agent-generation-approve').click(PATIENCE);
  await answer().getByText('Your picture is ready.').waitFor(PATIENCE);
  await expect.poll(() => find('canvas-node').count()).toBe(1);
  // One more than before shows that the run which was taken up again did not order its picture a
  // second time.
  expect(await boats()).toBe(before + 1);
});

test('a question waits for its answer while its person is signed out', async () => {
  const { window } = running.application;
  const before = await boats();
  await find('ask-morly-button').click();
  await ask('sandbox:one-picture');
  await find('new-agent-agree').click();
  await find('new-agent-generation-approve').waitFor(PATIENCE);
  await find('new-agent-close').click();
  await find('account-button').click();
  await find('sign-out').click();
  // It has to be the same account, as the question belongs to the person who left it open.
  await window.getByLabel('Email').fill(email);
  await window.getByLabel('Password').fill('lovelace');
  await find('sign-in-submit').click();
  await find('ask-morly-questions').waitFor(PATIENCE);
  await find('ask-morly-button').click();
  await find('new-agent-generation-approve').click();
  await answer().getByText('Your picture is ready.').waitFor(PATIENCE);
  expect(await boats()).toBe(before + 1);
});

test('a conversation comes back as it was left: edited, with all its words and its last error', async () => {
  // Beginning a new conversation first clears what is on the screen, so what is read afterwards
  // comes from the history.
  const reopen = async () => {
    await find('new-agent-new-conversation-button').click();
    await find('new-agent-history-button').click();
    await find('new-agent-history-entry').first().click();
  };
  await find('ask-morly-button').click();
  await ask('A thing that nobody meant');
  await find('new-agent-agree').click();
  await answer().getByText('This is the sandbox').waitFor(PATIENCE);
  await atRest();
  await answer().getByText('A thing that nobody meant').hover();
  await find('agent-edit-message').click();
  await find('agent-edit-input').fill('sandbox:several-calls');
  await find('agent-edit-send').click();
  await answer().getByText('Both are there.').waitFor(PATIENCE);
  const hear = await openEar(running.application.window);
  await expect.poll(hear).toContain('Both are there.');
  await atRest();
  await reopen();
  await answer().getByText('I place them first.', { exact: true }).waitFor();
  await answer().getByText('Both are there.', { exact: true }).waitFor();
  // The edited message replaces the old one, which must not come back beside it.
  expect(await answer().getByText('A thing that nobody meant').count()).toBe(0);

  // The sandbox repeats the first message that it was given. It names the edited words, so the
  // edit has also reached what is sent along, not just what is shown.
  await ask('sandbox:recall');
  await answer().getByText('You began with: sandbox:several-calls').waitFor(PATIENCE);
  await atRest();
  // The error comes last on purpose: a conversation that ended badly has to show this when it is
  // opened again.
  await ask('sandbox:blocked');
  await find('new-agent-error').waitFor(PATIENCE);
  await reopen();
  await find('new-agent-error').getByText('Managed model authorization failed').waitFor();
});

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/** Makes a run that has ended as old as if it had been a week ago. */
function age(message: string) {
  const folder = join(running.profile.libraryDir, 'new-agent-runs');
  for (const name of readdirSync(folder).filter((file) => file.endsWith('.json'))) {
    const text = readFileSync(join(folder, name), 'utf8');
    // The message is compared as it stands in the file, with one space after the colon. One with
    // quotation marks or line breaks is escaped there and wouldn't be found.
    if (!text.includes(`"message": "${message}"`)) continue;
    // The pattern takes the quotes along with the time. JSON.parse removes them, and
    // JSON.stringify writes the earlier date in the same form with its quotes.
    const older = text.replace(/"\d{4}-[\d-]+T[\d:.]+Z"/g, (time) =>
      JSON.stringify(new Date(Date.parse(JSON.parse(time)) - WEEK_MS)),
    );
    writeFileSync(join(folder, name), older);
  }
}

/** Goes on with Tab until the keys are there. */
async function tabTo(testId: string, key = 'Tab') {
  const focus = `document.activeElement?.dataset.testid`;
  // The focus is looked at before each key, so nothing is pressed when it is already in place. If
  // the element can't be reached, the loop goes on until the test runs out of time.
  while ((await running.application.window.evaluate(focus)) !== testId) await press(key);
}

test('a conversation from last week is found and continued by keys alone', async () => {
  const first = 'How do I fold a boat? sandbox:answer';
  await find('ask-morly-button').click();
  await ask(first);
  await find('new-agent-agree').click();
  await answer().getByText('Mind the storm drain.').waitFor(PATIENCE);
  await atRest();
  await find('new-agent-new-conversation-button').click();
  // A second conversation makes the one that is sought the older of two, so it isn't simply the
  // one that opens by itself.
  await ask('Another thing');
  await answer().getByText('This is the sandbox').waitFor(PATIENCE);
  await atRest();
  await running.application.stop();
  age(first);
  // The account service is slow to tell who this is. Whoever has agreed is not asked again for that.
  const route = 'POST /auth/firebase/session';
  // The delay is set before the application starts, so that it meets the very first request for
  // the session.
  await fetch(`${running.profile.cloud.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route, delayMs: 10_000 }),
  });

  running.application = await startApplication(running.profile);
  await find('ask-morly-button').waitFor(PATIENCE);
  await press('Control+Shift+c');
  await focused('new-agent-prompt-input');
  await answer().getByText('Another thing').waitFor(PATIENCE);
  await tabTo('new-agent-history-button', 'Shift+Tab');
  await press('Enter');
  await find('new-agent-history-entry').nth(1).waitFor();
  // The list goes, and what it lies on stays.
  await press('Escape');
  await find('new-agent-history-entry').first().waitFor({ state: 'detached' });
  await press('Enter');
  await find('new-agent-history-entry').nth(1).waitFor();
  // Tab leads into the list, the arrow goes down to the second entry, which is the older
  // conversation, and Enter opens it.
  await press('Tab', 'ArrowDown', 'Enter');
  await answer().getByText('Mind the storm drain.').waitFor();
  await tabTo('new-agent-prompt-input');
  await running.application.window.keyboard.type('What did I ask? sandbox:recall');
  await press('Enter');
  // The answer names the first message from before the restart, so the conversation was continued
  // and not begun anew.
  await answer().getByText(`You began with: ${first}`).waitFor(PATIENCE);

  // Whoever deletes a conversation goes on with the next one, and another Enter doesn't delete that too.
  await atRest();
  await tabTo('new-agent-history-button', 'Shift+Tab');
  await press('Enter');
  await find('new-agent-history-entry').nth(1).waitFor();
  // This time the second Tab goes from the entry to the button that deletes it.
  await press('Tab', 'Tab', 'Enter');
  // The focus has to be on an entry and not on its delete button, where another Enter would delete
  // again.
  await focused('new-agent-history-entry');
  await press('Escape');
});

test('somebody dictates while an answer streams, and says it next', async () => {
  const { window } = running.application;
  await find('ask-morly-button').click();
  await ask('sandbox:answer');
  await find('new-agent-agree').click();
  await atRest();
  // The message is written before the dictation begins and sent while it is still listening, so
  // that the answer streams during the recording.
  await find('new-agent-prompt-input').fill('sandbox:slow-answer');
  await find('new-agent-voice-input').click();
  await find('voice-recorder-overlay').getByText('Listening').waitFor();
  await find('new-agent-send-button').click();
  await answer().getByText('The boat turns once around itself').first().waitFor(PATIENCE);
  // The dictated words go into the field while the run still goes on, which must neither lose them
  // nor send them.
  await find('voice-insert').click();
  await find('new-agent-prompt-input').getByText('This is the sandbox, which records').waitFor();
  // The answer has not ended over it, and until then nothing more can be sent.
  await find('new-agent-prompt-input').press('Enter');
  await find('new-agent-why-not-sent').getByText('Morly is still working.').waitFor();
  // Once the run is stopped, the same Enter that was held back above sends the message.
  await find('new-agent-cancel-run').click();
  await find('new-agent-prompt-input').press('Enter');
  await answer().getByText('This is the sandbox, which records').waitFor();
  await expect.poll(() => window.getByText('Send a message to Morly').count()).toBe(1);
});
