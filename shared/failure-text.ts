import { withoutSecrets } from './browser-safe-error.ts';
import { cutText } from './cut-text.ts';
import { Failure } from './failure.ts';
import { fieldsOf } from './fields.ts';

const DISK_FULL = 'The disk is full. Free some space and try again.';
const NOT_ALLOWED =
  "Morlavex isn't allowed to use a file or folder that it needs. Check the permissions of its library folder and try again.";
const UNREACHABLE = 'The connection failed. Check your internet connection and try again.';

export const CHECK_CLOCK = "Check this computer's date and time.";
const UNTRUSTED =
  "This network or an antivirus program uses a certificate that your computer doesn't trust. Ask whoever looks after it.";

/**
 * What helps when no connection can be made, by the error code. Such a request has never reached the service.
 */
const CONNECTION_ADVICE: Record<string, string> = {
  CERT_NOT_YET_VALID: CHECK_CLOCK,
  CERT_HAS_EXPIRED: CHECK_CLOCK,
  DEPTH_ZERO_SELF_SIGNED_CERT: UNTRUSTED,
  SELF_SIGNED_CERT_IN_CHAIN: UNTRUSTED,
  UNABLE_TO_GET_ISSUER_CERT_LOCALLY: UNTRUSTED,
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: UNTRUSTED,
  PROXY_REFUSED: 'The proxy of this network refuses it. Ask whoever looks after the network.',
};

/** The sentences for errors of this computer or its network, by the system's error code. */
const SYSTEM_SENTENCES: Record<string, string> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  EROFS:
    "The disk is read-only, so Morlavex can't save on it. Make it writable, or choose another library folder.",
  EACCES: NOT_ALLOWED,
  EPERM: NOT_ALLOWED,
  ENOTDIR:
    'A folder of your library is no longer there. Connect the disk that holds it, or put the folder back, and try again.',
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
  ...Object.fromEntries(
    Object.entries(CONNECTION_ADVICE).map(([code, advice]) => [
      code,
      `The connection failed. ${advice}`,
    ]),
  ),
};

/**
 * The system's error codes that correspond to the database's error numbers. The last one means that the file
 * of an open database has gone.
 */
const DATABASE_CODES: Record<number, string> = { 8: 'EROFS', 13: 'ENOSPC', 1032: 'ENOTDIR' };

/** The system's error code, if this computer or its network has caused the error. */
export function systemCodeOf(thrown: unknown): string | undefined {
  const { code, errcode, syscall, cause } = fieldsOf(thrown);
  // Node reports this code when a folder can't be created on a read-only disk.
  if (code === 'ENOENT' && syscall === 'mkdir') return 'EROFS';
  if (code === 'ENOENT' && syscall === 'scandir') return 'ENOTDIR';
  const name = DATABASE_CODES[Number(errcode)] ?? DATABASE_CODES[Number(errcode) & 0xff] ?? code;
  if (typeof name === 'string' && Object.hasOwn(SYSTEM_SENTENCES, name)) return name;
  return cause === undefined || cause === thrown ? undefined : systemCodeOf(cause);
}

/** What helps when no connection can be made for the reason that this error names; else undefined. */
export const connectionAdvice = (thrown: unknown) => CONNECTION_ADVICE[systemCodeOf(thrown) ?? ''];

/** The same advice, found again in the text of an error that has come from another process. */
export const connectionAdviceIn = (text: string) =>
  Object.values(CONNECTION_ADVICE).find((advice) => text.includes(advice));

/** Whether a connection was lost or could not be made. */
export const isConnectionLost = (thrown: unknown) =>
  SYSTEM_SENTENCES[systemCodeOf(thrown) ?? ''] === UNREACHABLE;

/** Creates the error for a system error code, with the sentence for people. */
export const systemFailure = (code: string, cause?: unknown) =>
  new Failure(SYSTEM_SENTENCES[code] ?? '', { code, statusCode: 507, cause });

const LONGEST = 600;
const WITHOUT_WORDS = /^(?:\[redacted(?:-path)?\]|[^\p{L}])*$/u;

/**
 * The message of an error for people and agents. Every error that leaves the application goes through
 * here. From the message of a `Failure`, only keys, paths and local addresses are removed.
 */
export function sentenceOf(thrown: unknown, fallback = 'The request could not be completed.') {
  const sentence = cutText(withoutSecrets(wordsOf(thrown)), LONGEST);
  return WITHOUT_WORDS.test(sentence) ? fallback : sentence;
}

const LANGUAGE_ERRORS = [TypeError, ReferenceError, RangeError, SyntaxError];

function wordsOf(thrown: unknown): unknown {
  if (!(thrown instanceof Error) || thrown instanceof Failure) {
    return thrown instanceof Error ? thrown.message : thrown;
  }
  const { issues, expose, syscall } = fieldsOf(thrown);
  // Express marks what is wrong with a request this way, so that its sender learns of it.
  if (expose === true) return thrown.message;
  if (Array.isArray(issues)) return issues.map(describeIssue).join('. ');
  const code = systemCodeOf(thrown);
  if (code) return SYSTEM_SENTENCES[code];
  // The system's own words, such as "EIO: i/o error, write", don't help people.
  if (syscall) return '';
  if (thrown.name === 'TimeoutError') return 'This took too long and was stopped. Try again.';
  if (thrown.cause instanceof Failure) return thrown.cause.message;
  // `fetch` fails with a TypeError. Other errors of the language are bugs, whose messages don't help
  // people.
  if (thrown instanceof TypeError && /fetch/i.test(thrown.message)) return UNREACHABLE;
  if (LANGUAGE_ERRORS.some((kind) => thrown instanceof kind)) return '';
  return thrown.message;
}

/** An objection of `zod`, whose own message is a list in JSON. */
const describeIssue = ({ path, message }: { path: PropertyKey[]; message: string }) =>
  [path.join('.'), message].filter(Boolean).join(': ');

/** Joins two sentences. Adds a full stop to the first if it has none, as in many errors of services. */
export const joinSentences = (first: string, second = '') =>
  second ? `${first.replace(/(?<![.!?…])$/, '.')} ${second}` : first;
