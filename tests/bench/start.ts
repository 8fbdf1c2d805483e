/*
 * Starts the application three times through npm, each time with a new profile, and prints the
 * shortest time until "dom-ready" appears in its output, followed by the stages of that same
 * start. Each start has ended before the next begins, so they do not compete for the processor.
 */
import { spawn } from 'node:child_process';
import { createProfile } from '../kit/application.ts';
import { milliseconds, print } from './report.ts';

const MARKS = /\[Startup\] (\{.*\})/g;
const STARTS = 3;

/** From the command to the sign-in screen, with the marks on the way. The fastest start counts. */
export async function benchStart() {
  const starts = [];
  for (let i = 0; i < STARTS; i += 1) starts.push(await start());
  starts.sort((a, b) => a.total - b.total);
  const best = starts[0];
  print('npm start to the sign-in screen', milliseconds(best?.total ?? Number.NaN));
  for (const { stage, ms } of best?.marks ?? []) print(`  ${stage}`, milliseconds(ms));
}

async function start() {
  const profile = await createProfile();
  const began = performance.now();
  const application = spawn('npm', ['start'], {
    env: { ...profile.env, MORLAVEX_STARTUP_TRACE: '1' },
    detached: true,
  });
  let output = '';
  const total = await new Promise<number>((done, fail) => {
    application.stdout.setEncoding('utf8').on('data', (text) => {
      // A chunk can end in the middle of a mark, so the search covers all the text so far.
      output += text;
      // The window shows its first view as soon as its page is ready.
      if (output.includes('"dom-ready"')) done(performance.now() - began);
    });
    application.once('exit', () => fail(new Error(`The application ended:\n${output}`)));
  });
  // From here on an exit is wanted, so the listener that would report it as a failure goes. The
  // new one is set before the signal, or the exit could be missed.
  const ended = new Promise((done) => application.removeAllListeners('exit').once('exit', done));
  // The minus sign addresses the whole process group, which detached has created, so the signal
  // reaches what npm has started and not only npm.
  process.kill(-(application.pid as number), 'SIGTERM');
  await ended;
  await profile.remove();
  const marks = [...output.matchAll(MARKS)].map(
    ([, mark]) => JSON.parse(mark as string) as { stage: string; ms: number },
  );
  return { total, marks };
}
