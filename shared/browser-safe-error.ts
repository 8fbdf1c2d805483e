import { toText } from './analytics/redact.ts';
import type { SafeErrorMetadata } from './envelope.ts';
import { explainGatewayError } from './gateway-causes.ts';

export interface SafeTextOptions {
  /** The HTTP status of the failed request; 0 when there is none. */
  statusCode?: number;
  /** The text to show when the original one can't be shown. */
  fallback?: string;
  /**
   * True for requests to the managed models, false for requests with the user's own provider key.
   */
  managed?: boolean;
}

const LONGEST_TEXT = 320;

/** Also our own sentence, since some texts pass through here twice. */
const allowanceUsedUp =
  /budget has been exceeded|max budget|^(?:monthly managed model|provider) allowance reached/i;
export const MANAGED_ALLOWANCE_REACHED =
  'Monthly managed model allowance reached. Try again after your usage resets.';
const tooManyRequests = /rate limit|too many requests|resource exhausted/i;
const refusedKey = /invalid key|invalid api key|key_model_access_denied/i;
const gatewayInternals =
  /litellm\.|^Managed (?:model )?credential|APIConnectionError|Traceback \(most recent call last\)|JSONDecodeError/i;

const ownLimitSentences = new Set([
  'Managed model request limit reached. Try again shortly.',
  'Managed video request limit reached. Try again shortly.',
  'Managed video status is busy. Try again shortly.',
  'Video Omni is at capacity. Try again shortly.',
  'Video Omni status is busy. Try again shortly.',
]);

const stackTrace = /\n(?:[^\S\n]*at\s+\S|During handling of the above exception)/i;

/** In words from outside, an id may be somebody's account. Our own name nodes and projects by theirs. */
const ids = /[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}/gi;

const links = /https?:\/\/\S+/g;
/** Only the host of a link that contains an id. */
const shortenIfPersonal = (link: string) =>
  link.search(ids) < 0 ? link : (URL.parse(link)?.host ?? '');

const PATH_START = String.raw`(?:(?<![A-Za-z])[A-Za-z]:[\\/](?!/)|\\\\[\w.-]+\\|/(?:Users|home|root|var|tmp|private|opt|mnt|media|Volumes|srv|usr|etc)/|(?<![\w.-])/(?:data|work|workspaces?|storage|volume\d+|disks?\d*|shares?|scratch|export|nix|snap|run|dev|proc|sys|bin|lib)/)`;

/** The ending of a file tells its path from a service's route. Addresses in our library may be shown. */
const FILE_END = String.raw`\.(?:png|jpe?g|webp|gif|heic|svg|bmp|tiff?|mp4|mov|webm|mkv|avi|mp3|wav|m4a|ogg|json|txt|md|pdf|db|sqlite|log|tmp|part|[cm]?[jt]s)\b`;
const FIRST_FOLDER = String.raw`/(?!library/)[^\s"'\`,):/]+/`;
/** Node names the failed system call before its path. */
const SYSTEM_CALL = String.raw`\b(?:open|l?stat|mkdir|mkdtemp|rmdir|unlink|rename|scandir|opendir|access|copyfile|link|symlink|readlink|realpath|chmod|utime|truncate|watch|spawn)`;

// Paths come last of the secrets, so that a mark inside a path is replaced together with it. A text
// in which `[redacted]` remains is not shown at all.
const redactions: [RegExp, string][] = [
  [/Bearer\s+[\w.~+/=-]{8,}/gi, 'Bearer [redacted]'],
  [/\bsk-[\w.-]{8,}/g, '[redacted]'],
  [
    /\b(api[_-]?key|authorization|bearer|token|secret|password|credential|(?:end[_-]?)?user[_-]?id|(?:customer|account|tenant)[_-]?id|key[_-]?alias)\s*[:=]\s*[^\s,;]+/gi,
    '$1: [redacted]',
  ],
  // The lookbehind keeps the search from starting anew at each letter of a long text without an
  // "@".
  [/(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi, '[redacted]'],
  // In quotes, a path may contain spaces.
  [new RegExp(`(["'\`])${PATH_START}[^"'\`]+\\1`, 'g'), '$1[redacted-path]$1'],
  [new RegExp(`(["'\`])${FIRST_FOLDER}[^"'\`]*${FILE_END}\\1`, 'g'), '$1[redacted-path]$1'],
  [new RegExp(`(${SYSTEM_CALL} )'/[^']+'`, 'g'), "$1'[redacted-path]'"],
  [new RegExp(`${PATH_START}[^\\s"'\`,)]+`, 'g'), '[redacted-path]'],
  [
    new RegExp(
      `(?<=^|[\\s"'\`(=])(?<!\\b(?:GET|HEAD|POST|PUT|PATCH|DELETE) )${FIRST_FOLDER}[^\\s"'\`,):]*${FILE_END}`,
      'g',
    ),
    '[redacted-path]',
  ],
  [
    /(?:https?:\/\/)?(?:localhost|127(?:\.\d+){3}|\[?::1\]?):\d+(?:\/[^\s"'`,)]*[^\s"'`,):.])?/g,
    'this computer',
  ],
  [/\s+/g, ' '],
];

/** Whether the account has used up what it may spend on managed models. */
export const isAllowanceUsedUp = (text: string, statusCode = 0) =>
  statusCode === 402 || allowanceUsedUp.test(text);

/** Turns error text from outside into one sentence that is safe to show and to log. */
export function sanitizeUntrustedErrorMessage(
  value: unknown,
  {
    statusCode = 0,
    fallback = 'Managed model request failed.',
    managed = true,
  }: SafeTextOptions = {},
) {
  const sentenceFor = (status: number) => fallbackForStatus(status, fallback, managed);
  const text = toText(value).trim();

  if (isAllowanceUsedUp(text, managed ? statusCode : 0)) {
    return managed
      ? MANAGED_ALLOWANCE_REACHED
      : 'Provider allowance reached. Check your provider account credits or limits.';
  }
  if (statusCode === 429 || tooManyRequests.test(text)) {
    return ownLimitSentences.has(text) ? text : sentenceFor(429);
  }
  if (statusCode === 401 || statusCode === 403 || refusedKey.test(text)) {
    return sentenceFor(statusCode || 401);
  }
  if (gatewayInternals.test(text)) {
    return explainGatewayError(text) ?? sentenceFor(statusCode || 500);
  }

  const shown = withoutSecrets(text.replace(links, shortenIfPersonal).replace(ids, '[redacted]'));
  const fit = shown && !shown.includes('[redacted]') && shown.length <= LONGEST_TEXT;
  return fit ? shown : sentenceFor(statusCode);
}

/** The text before its stack trace, without keys, paths and addresses of this computer. */
export function withoutSecrets(value: unknown) {
  const [reason = ''] = toText(value).trim().split(stackTrace, 1);
  return redactions.reduce((rest, [secret, mark]) => rest.replace(secret, mark), reason).trim();
}

function fallbackForStatus(status: number, fallback: string, managed: boolean) {
  if (status === 429) {
    if (/try again shortly\.?$/i.test(fallback.trim())) return fallback;
    return `${managed ? 'Managed model' : 'Provider'} request limit reached. Try again shortly.`;
  }
  if (status === 401 || status === 403) {
    return managed
      ? 'Managed model authorization failed. Reconnect and try again.'
      : 'Provider authorization failed. Check your key in Settings → API Providers.';
  }
  if (status >= 500) return 'The generation service is temporarily unavailable. Try again.';
  return fallback;
}

/** The fields of an error that may be passed on with its safe text. */
export function browserSafeErrorMetadata(error: unknown): SafeErrorMetadata {
  const { code, statusCode, retryAfterMs, limit, resetAt } = (error ?? {}) as Record<
    string,
    unknown
  >;
  return {
    ...(typeof code === 'string' && /^[A-Z\d_:-]{1,80}$/.test(code) && { code }),
    ...(isNumber(statusCode) && { statusCode }),
    ...(isNumber(retryAfterMs) && { retryAfterMs: Math.max(0, retryAfterMs) }),
    ...(isNumber(limit) && { limit: Math.max(0, limit) }),
    ...(typeof resetAt === 'string' && /^\d{4}-\d\d-\d\dT/.test(resetAt) && { resetAt }),
  };
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);
