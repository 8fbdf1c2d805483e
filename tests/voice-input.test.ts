/*
 * Drives dictation in the running application, from opening the microphone to the words standing
 * in a prompt. A script placed in the page wraps getUserMedia and keeps the opened tracks, so the
 * tests can ask whether recording has really ended and can hold back the permission.
 * Transcriptions come from a sandbox whose answers can be refused, delayed or held until a test
 * lets them go. The tests share one window and one card, whose prompt is set to the same words
 * before each of them.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { signUp } from './kit/application.ts';
import { draftedText } from './kit/drafted-text.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({
  isShared: true,
  isSignedIn: true,
  prepare: ({ env }) => {
    env.MORLAVEX_SANDBOX_MICROPHONE = '1';
  },
});

/**
 * The sandbox answers any recording with this sentence, so finding it in a prompt shows that the
 * transcription arrived there.
 */
const WORDS = 'This is the sandbox, which records your voice but understands no words.';

/** Keeps what the page opens, to see whether it is still recording, and can let it wait for that. */
const WATCH_MICROPHONE = `{
  access = undefined;
  const { mediaDevices } = navigator;
  const open = mediaDevices.getUserMedia.bind(mediaDevices);
  tracks = [];
  mediaDevices.getUserMedia = async (wanted) => {
    await access;
    const stream = await open(wanted);
    tracks.push(...stream.getTracks());
    return stream;
  };
}`;
/**
 * The watching script assigns tracks without declaring it, which makes it a global of the page
 * that later evaluate calls can read. A stopped track reports "ended" instead of "live".
 */
const isRecording = () =>
  running.application.window.evaluate('tracks.some(({ readyState }) => readyState === "live")');

const { find } = running;
/**
 * Serves as an assertion: it waits until the element has the focus, and fails by timing out.
 */
const focused = (testId: string) =>
  running.application.window.locator(`[data-testid="${testId}"]:focus`).waitFor();
const prompt = () => find('node-prompt-input').inputValue();
const press = async (...keys: string[]) => {
  for (const key of keys) await running.application.window.keyboard.press(key);
};

async function allowMicrophone(setting: 'granted' | 'denied') {
  const { window } = running.application;
  const devTools = await window.context().newCDPSession(window);
  const permission = { name: 'microphone' };
  await devTools.send('Browser.setPermission', { permission, setting, origin: 'file://' });
}

const overlaySays = (text: string) => find('voice-recorder-overlay').getByText(text).waitFor();

async function listen() {
  await find('node-voice-input-button').click();
  await overlaySays('Listening');
  expect(await isRecording()).toBe(true);
}

/**
 * The point has to lie on bare canvas, away from the card and its controls.
 */
const leaveCard = () => find('canvas-background').click({ position: { x: 1200, y: 200 } });

// The wrapper must be in place before the first recording, or its tracks would go unnoticed. A
// reload of the page would remove it.
beforeAll(async () => {
  await running.application.window.evaluate(WATCH_MICROPHONE);
  await addCard(running.application.window, { y: 260 });
});
// Permission is granted anew because one test denies it. The card is left before it is clicked,
// which also ends a recording that a failed test may have left open.
beforeEach(async () => {
  await allowMicrophone('granted');
  await leaveCard();
  await find('canvas-node').click();
  await find('node-prompt-input').fill('A fox runs');
});

test('words are dictated by keys alone, into the middle of a prompt, and taken back in one step', async () => {
  // One step for each of the five characters of " runs" puts the cursor right behind "fox".
  for (const _ of ' runs') await press('ArrowLeft');
  await press('Tab');
  await focused('node-voice-input-button');
  await press('Enter');
  await focused('voice-insert');
  // The bars show loudness by their opacity, so a high value proves that sound arrives and not
  // merely that the overlay is drawn.
  const loudest = `Math.max(...Array.from(
    document.querySelector('[data-testid="voice-waveform"]').children, (bar) => +bar.style.opacity))`;
  await expect.poll(() => running.application.window.evaluate(loudest)).toBeGreaterThan(0.7);
  await press('Enter');
  await focused('node-prompt-input');
  // Typing straight on shows that the cursor stands behind the inserted words.
  await running.application.window.keyboard.type(' Slowly');
  expect(await prompt()).toBe(`A fox ${WORDS} Slowly runs`);
  expect(await isRecording()).toBe(false);

  // Escape leaves the prompt. The first undo takes back the typed " Slowly", and the second the
  // whole dictation.
  await press('Escape', 'Control+z', 'Control+z');
  expect(await prompt()).toBe('A fox runs');
});

test('Escape, its button and leaving the card stop it and let go of the microphone', async () => {
  const ways = [() => press('Escape'), () => find('voice-cancel').click(), leaveCard];
  for (const stop of ways) {
    await listen();
    await stop();
    await find('voice-recorder-overlay').waitFor({ state: 'detached' });
    expect(await isRecording()).toBe(false);
    // Leaving the card is the last way, and the one after which the focus isn't expected back in
    // the prompt.
    if (stop !== ways.at(-1)) await focused('node-prompt-input');
  }
  await find('canvas-node').click();
  expect(await prompt()).toBe('A fox runs');
});

test('access that is granted after Escape records nothing', async () => {
  const { window } = running.application;
  // The trailing undefined matters: evaluate waits for a promise that it gets as a result, and
  // this one stays open until grant is called.
  await window.evaluate('access = new Promise((resolve) => { grant = resolve; }), undefined');
  await find('node-voice-input-button').click();
  await overlaySays('Waiting for the microphone');
  await press('Escape');
  await focused('node-prompt-input');
  // The list is emptied first so that it holds just the late track, and access is cleared so that
  // later recordings don't wait.
  await window.evaluate('tracks = []; grant(); access = undefined');
  const states = () => window.evaluate('tracks.map(({ readyState }) => readyState)');
  // One ended track means that the microphone was opened after the cancellation and let go again.
  // An empty list would mean that it hasn't been opened yet.
  await expect.poll(states).toEqual(['ended']);
});

test('words that could not be written down are there at the second try, and whoever has left hears of it', async () => {
  const faults = `${running.profile.cloud.url}/sandbox/faults`;
  const fault = { route: 'POST /managed/voice/transcriptions', status: 503 };
  const refuse = (more: object) =>
    fetch(faults, { method: 'POST', body: JSON.stringify({ ...fault, ...more }) });
  await refuse({});
  await listen();
  await press('Enter');
  await find('voice-recorder-overlay').getByText('answer 503').waitFor();
  await focused('voice-insert');
  // The fault was spent on the first try, so the same recording goes through now without being
  // spoken again.
  await press('Enter');
  await focused('node-prompt-input');
  expect(await prompt()).toBe(`A fox runs ${WORDS}`);

  // Ten minutes is far longer than the test runs, so the answer stays out until the faults are
  // deleted. That ends the wait, and the failure must then be told outside the card.
  await refuse({ delayMs: 600_000 });
  await listen();
  await press('Enter');
  await overlaySays('Transcribing voice input');
  await leaveCard();
  await find('node-controls').waitFor({ state: 'detached' });
  await fetch(faults, { method: 'DELETE' });
  await find('alert').getByText('What you said could not be written down.').waitFor();
});

test('words that take a while find their place in a prompt that was left and edited', async () => {
  const route = 'POST /managed/voice/transcriptions';
  const answer = await holdAnswers(running.profile.cloud, route);
  await listen();
  await find('voice-insert').click();
  await overlaySays('Transcribing voice input');
  await leaveCard();
  await find('node-controls').waitFor({ state: 'detached' });
  await find('canvas-node').click();
  // The recording began with the cursor behind "runs". The words must land there and not at the
  // new end, behind "away".
  await find('node-prompt-input').fill('A fox runs away');
  await answer();
  await expect.poll(prompt).toBe(`A fox runs ${WORDS} away`);
});

test('words that come after their project was left are there when it opens again', async () => {
  const { window } = running.application;
  const answer = await holdAnswers(running.profile.cloud, 'POST /managed/voice/transcriptions');
  await listen();
  await find('voice-insert').click();
  await openNewCanvas(window);
  await answer();
  // Waits until the words are in the stored draft, so that reopening the project can't come too
  // early.
  await expect.poll(() => draftedText(running.profile)).toContain(`A fox runs ${WORDS}`);
  await find('topbar-projects').click();
  await find('project-row').first().getByRole('button').first().click();
  await find('canvas-node').click();
  expect(await prompt()).toBe(`A fox runs ${WORDS}`);
});

test('a refused microphone says what to do, and the next try works', async () => {
  const { window } = running.application;
  await allowMicrophone('denied');
  await find('node-voice-input-button').click();
  await window
    .getByRole('alert')
    .getByText('Microphone access is required for voice input. Allow it in the settings')
    .waitFor();

  // No reload in between: the refusal must not be remembered, and its alert has to go once
  // recording works.
  await allowMicrophone('granted');
  await listen();
  await expect.poll(() => window.getByRole('alert').count()).toBe(0);
});

test('what somebody has said doesn’t reach the message of the next person', async () => {
  const answer = await holdAnswers(running.profile.cloud, 'POST /managed/voice/transcriptions');
  const dictate = async () => {
    await find('ask-morly-button').click();
    await find('new-agent-voice-input').click();
    await overlaySays('Listening');
    await find('voice-insert').click();
  };
  await dictate();
  await overlaySays('Transcribing voice input');
  await find('account-button').click();
  await find('sign-out').click();
  await signUp(running.application.window, 'next@example.com');
  // The first person's words are released after the second has signed up. Had they been kept, the
  // prompt would hold the sentence twice, which the exact comparison at the end rules out.
  await answer();
  await dictate();
  await find('voice-recorder-overlay').waitFor({ state: 'detached' });
  await expect.poll(() => find('new-agent-prompt-input').innerText()).toBe(WORDS);
});
