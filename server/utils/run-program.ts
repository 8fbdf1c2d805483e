import { spawn } from 'cross-spawn';

const LAST_WORDS = 500;

interface Wording {
  /** What the program is doing, for the message of a failure. */
  label: string;
  notStarted?: string;
}

/** Runs a program to its end, without a command shell. A failure tells what the program said last. */
export function runProgram(
  program: string,
  args: string[],
  { label, notStarted = `${label} failed to start` }: Wording,
) {
  return new Promise<void>((succeed, fail) => {
    const child = spawn(program, args, { stdio: ['ignore', 'ignore', 'pipe'], windowsHide: true });
    let said = '';
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      said = (said + text).slice(-LAST_WORDS);
    });
    child.once('error', (error) => fail(new Error(`${notStarted}: ${error.message}`)));
    child.once('close', (code, signal) => {
      if (code === 0) succeed();
      else fail(new Error(`${label} failed with code ${code ?? signal}${said && `: ${said}`}`));
    });
  });
}
