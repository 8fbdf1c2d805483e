/*
 * Times the assistant's panel in the real application: opening and scrolling a long conversation,
 * an answer that keeps growing, and a conversation with many calls on a large canvas. The
 * conversations are laid into the profile's library before the application starts, and each canvas
 * is then opened under the id its conversation was kept with. The watchers are scripts that run in
 * the page and leave their results on `globalThis`, so each must be installed before the step it
 * measures.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { manyPictures } from '../fixtures/canvases.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import { keepConversation } from '../fixtures/keep-conversation.ts';
import { type Application, createProfile, signUp, startApplication } from '../kit/application.ts';
import { openCanvas } from './canvas.ts';
import { traceFrames } from './frames.ts';
import { describeTimes, meanAndWorst, milliseconds, print } from './report.ts';

const MESSAGES = 500;
const CALLS = 300;
const ANSWER = `It needs **one sheet** and *no glue*:

1. Fold the sheet in half.
2. Fold the corners down.

Then the boat sails down the stream along the kerb, and the rain fills it slowly.`;

/** A very long answer while it grows, and a very long conversation. */
export async function benchAssistant() {
  const profile = await createProfile();
  const workflowId = randomUUID();
  // Each turn holds a question and an answer, so 250 turns make 500 messages. The last question is
  // about boat 250, the one `openConversation` waits for.
  const turns = Array.from(
    { length: MESSAGES / 2 },
    (_, turn) => [`How does boat ${turn + 1} float?`, ANSWER] as const,
  );
  keepConversation(profile.libraryDir, { workflowId, title: 'Many boats', turns });
  const nodes = manyPictures(2000);
  const busyId = randomUUID();
  keepConversation(profile.libraryDir, {
    workflowId: busyId,
    title: 'Many ships',
    turns: [['Call them ships', 'They are ships now.']],
    renamedIds: nodes.slice(0, CALLS).map(({ id }) => id),
  });
  // Stays undefined if the start fails; the clean-up below then still removes the profile.
  let application: Application | undefined;
  try {
    application = await startApplication(profile);
    const { window } = application;
    await signUp(window);
    // Those that are in view when a canvas opens.
    await drawPictures(profile.libraryDir, nodes.slice(0, 50));
    await openCanvas(window, 1, { id: workflowId });
    await openConversation(window);
    // The answer grows in a conversation of its own, so the 500 older messages don't weigh on its
    // figures.
    await window.getByTestId('new-agent-new-conversation-button').click();
    await growAnswer(window);
    await window.getByTestId('new-agent-close').click();
    await openCanvas(window, nodes.length, { id: busyId, nodes });
    await openManyCalls(window);
  } finally {
    await application?.stop('SIGKILL');
    await profile.remove();
  }
}

async function openConversation(window: Page) {
  // The observer reports only what happens after it was set up, so it comes before the click.
  // Browsers count a task as long from 50 ms, so a result of 0 means that none reached that.
  await window.evaluate(WATCH_TASKS);
  await window.getByTestId('ask-morly-button').click();
  await window.getByText(`How does boat ${MESSAGES / 2} float?`).waitFor();
  const opening = await window.evaluate<number>('longestTask()');
  print(`opening a conversation of ${MESSAGES} messages, longest task`, milliseconds(opening));
  // Sixty steps of 900 pixels up, 54,000 in all, and then back down by 700 at a time.
  const scroll = `(i) => document.querySelector('[role="log"]').scrollBy(0, i < 60 ? -900 : 700)`;
  const frames = await traceFrames(window, scroll);
  print('scrolling through it, work for a frame', meanAndWorst(frames));
}

async function openManyCalls(window: Page) {
  // The same window was watched before. A second run replaces `longestTask` with one that has an
  // empty list, so earlier tasks don't count here.
  await window.evaluate(WATCH_TASKS);
  await window.getByTestId('ask-morly-button').click();
  await window.getByText('They are ships now.').waitFor();
  const opening = await window.evaluate<number>('longestTask()');
  print(`opening one with ${CALLS} calls on 2,000 nodes, longest task`, milliseconds(opening));
}

/** From the moment at which a piece arrives until the page has painted it. */
async function growAnswer(window: Page) {
  await window.getByTestId('new-agent-prompt-input').fill('sandbox:long-script');
  await window.getByTestId('new-agent-send-button').click();
  await window.getByTestId('new-agent-agree').click();
  const lengthOf = `document.querySelectorAll('[role="log"] p').length`;
  // Measuring begins only below a thousand paragraphs; pieces that arrive while the text is still
  // short would flatter the figures.
  while ((await window.evaluate<number>(lengthOf)) < 1001) await pause(100);
  // Wraps the page's `JSON.parse`. For each `assistant_delta` it keeps the time and the length of
  // the log, and compares the length in the next animation frame: 5,000 characters before and
  // still 5,000 then counts as late. The timeout set inside that frame runs after it, which gives
  // the time; late pieces are timed as well.
  await window.evaluate(WATCH_ANSWER);
  await window.getByTestId('new-agent-send-button').waitFor({ timeout: 120_000 });
  const { times, late } = await window.evaluate<{ times: number[]; late: number }>('answered');
  print('words on screen, below 20,000 others', describeTimes(times));
  print('  pieces that missed the next frame', `${late} of ${times.length}`);
}

/**
 * The outer braces keep `tasks` local to one run, so the script can be evaluated twice in the same
 * page.
 */
const WATCH_TASKS = `{
  const tasks = [];
  new PerformanceObserver((list) =>
    tasks.push(...list.getEntries().map(({ duration }) => duration)),
  ).observe({ type: 'longtask' });
  globalThis.longestTask = () => Math.max(0, ...tasks);
}`;

/** The window reads each event as it arrives: there the clock begins. */
const WATCH_ANSWER = `{
  globalThis.answered = { times: [], late: 0 };
  const log = document.querySelector('[role="log"]');
  const { parse } = JSON;
  JSON.parse = (text, reviver) => {
    const value = parse(text, reviver);
    if (value?.type === 'assistant_delta') watch(performance.now(), log.textContent.length);
    return value;
  };
  const watch = (arrived, length) =>
    requestAnimationFrame(() => {
      if (log.textContent.length <= length) answered.late += 1;
      setTimeout(() => answered.times.push(performance.now() - arrived));
    });
}`;
