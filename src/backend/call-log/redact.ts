import { parseJson } from '../../../shared/parse-json.ts';

const LONGEST = 12_000;
const CUT = '\n... [truncated]';

const SECRET_KEY = /authorization|cookie|password|secret|credential|token|api[_-]?key/i;
const MEDIA_KEY = /base64|data[_-]?url|(?:image|audio|video)[_-]?data/i;
const PAYLOAD_KEY = /payload$/i;
const BEARER = /Bearer\s+[\w.~+/=-]+/gi;
const NAMED_SECRET =
  /((?:api[_-]?key|token|secret|password|credential)["']?\s*[:=]\s*["']?)[^\s,"'}]+/gi;

/** A copy of the value for the log, without secrets and media, and with long texts cut. */
export function redactApiLogValue(value: unknown, key = ''): unknown {
  if (SECRET_KEY.test(key)) return '[redacted]';
  if (typeof value === 'string') return redactText(value, key);
  if (Array.isArray(value)) return value.map((item) => redactApiLogValue(item));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [name, redactApiLogValue(field, name)]),
  );
}

function redactText(text: string, key: string): string {
  if (MEDIA_KEY.test(key)) return `[media omitted: ${text.length} chars]`;
  if (PAYLOAD_KEY.test(key) && /^\s*[[{]/.test(text)) {
    const parsed = parseJson(text);
    if (parsed !== undefined) return toPayloadText(parsed);
  }
  if (text.startsWith('data:')) return `[data URL omitted: ${text.length} chars]`;
  // Shortens the text before the search for secrets, because it can contain a whole video.
  const start = text.slice(0, 2 * LONGEST);
  return cut(start.replace(BEARER, 'Bearer [redacted]').replace(NAMED_SECRET, '$1[redacted]'));
}

const cut = (text: string) => (text.length > LONGEST ? text.slice(0, LONGEST) + CUT : text);

/** The body of a request or an answer as a text for the log. */
export function toPayloadText(value: unknown): string {
  const redacted = redactApiLogValue(value);
  if (typeof redacted === 'string') return redacted;
  try {
    return cut(JSON.stringify(redacted, null, 2));
  } catch {
    return cut(String(redacted));
  }
}
