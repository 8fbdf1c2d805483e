import { withoutSecrets } from './browser-safe-error.ts';
import { cutText } from './cut-text.ts';
import { Failure } from './failure.ts';
import { fieldsOf } from './fields.ts';

const DISK_FULL = 'The disk is full. Free some space and try again.';
const NOT_ALLOWED =
  "Morlavex isn't allowed to use a file or folder that it needs. Check the permissions of its library folder and try again.";
const UNREACHABLE = 'The connection failed. Check your internet connection and try again.';

/** What a refusal by this computer or its network means for people, by the system's code. */
const SYSTEM_SENTENCES: Record<string, string> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  EROFS:
    "The disk is read-only, so Morlavex can't save on it. Make it writable, or choose another library folder.",
  EACCES: NOT_ALLOWED,
  EPERM: NOT_ALLOWED,
  ENOENT: 'A file that is needed for this is no longer there. Add it again and try once more.',
  EMFILE: 'Too many files are open on this computer. Close other programs and try again.',
  ECONNREFUSED: UNREACHABLE,
  ECONNRESET: UNREACHABLE,
  ENOTFOUND: UNREACHABLE,
  EAI_AGAIN: UNREACHABLE,
  ENETUNREACH: UNREACHABLE,
  EHOSTUNREACH: UNREACHABLE,
  ETIMEDOUT: UNREACHABLE,
  UND_ERR_CONNECT_TIMEOUT: UNREACHABLE,
  UND_ERR_SOCKET: UNREACHABLE,
};

/** The same for the database, by the number of its error. */
const DATABASE_CODES: Record<number, string> = { 8: 'EROFS', 13: 'ENOSPC' };

/** The system's code for a failure that this computer or its network caused. */
export function systemCodeOf(thrown: unknown): string | undefined {
  const { code, errcode, syscall, cause } = fieldsOf(thrown);
  // Node reports so that a folder and those above it can't be made on a read-only disk.
  if (code === 'ENOENT' && syscall === 'mkdir') return 'EROFS';
  const name = DATABASE_CODES[Number(errcode) & 0xff] ?? code;
  if (typeof name === 'string' && Object.hasOwn(SYSTEM_SENTENCES, name)) return name;
  return cause === undefined || cause === thrown ? undefined : systemCodeOf(cause);
}

/** A failure that this computer caused, with the sentence that tells people what to do. */
export const systemFailure = (code: string, cause?: unknown) =>
  new Failure(SYSTEM_SENTENCES[code] ?? '', { code, statusCode: 507, cause });

const LONGEST = 600;
const WITHOUT_WORDS = /^(?:\[redacted(?:-path)?\]|[^\p{L}])*$/u;

/**
 * The sentence of a failure for people and agents, on every way out of the application. A `Failure`
 * has it already: only keys, paths and addresses of this computer are taken out.
 */
export function sentenceOf(thrown: unknown, fallback = 'The request could not be completed.') {
  const sentence = cutText(withoutSecrets(wordsOf(thrown)), LONGEST);
  return WITHOUT_WORDS.test(sentence) ? fallback : sentence;
}

function wordsOf(thrown: unknown): unknown {
  if (!(thrown instanceof Error) || thrown instanceof Failure) {
    return thrown instanceof Error ? thrown.message : thrown;
  }
  const code = systemCodeOf(thrown);
  if (code) return SYSTEM_SENTENCES[code];
  if (thrown.name === 'TimeoutError') return 'This took too long and was stopped. Try again.';
  if (thrown.cause instanceof Failure) return thrown.cause.message;
  // `fetch` fails with a TypeError. Any other one is a mistake in the code, which tells people nothing.
  if (thrown instanceof TypeError) return /fetch/i.test(thrown.message) ? UNREACHABLE : '';
  return thrown.message;
}

/** Two sentences as one text. The words of services often end without a full stop. */
export const joinSentences = (first: string, second = '') =>
  second ? `${first.replace(/(?<![.!?…])$/, '.')} ${second}` : first;
