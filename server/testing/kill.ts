import { spawn } from 'node:child_process';
import { setTimeout } from 'node:timers/promises';
import { expect } from 'vitest';

/**
 * Starts a program, kills it at a random moment after its first output, and returns the lines it
 * has written.
 */
export async function runUntilKilled(program: string, args: string[]) {
  const child = spawn(process.execPath, [program, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  child.stdout.setEncoding('utf8').on('data', (text) => {
    output += text;
  });
  const ended = new Promise((done) => child.once('close', (_code, signal) => done(signal)));
  await Promise.race([ended, new Promise((done) => child.stdout.once('data', done))]);
  await setTimeout(Math.random() * 500);
  child.kill('SIGKILL');
  expect(await ended).toBe('SIGKILL');
  return output.split('\n').slice(0, -1);
}
