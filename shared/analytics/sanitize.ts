import { redactSensitiveText, toText } from './redact.ts';

const MOST_PROPERTIES = 48;
const LONGEST_KEY = 64;
const LONGEST_PROPERTY = 256;
const MOST_ITEMS = 32;
const DEEPEST_LEVEL = 6;
const LONGEST_TEXT = 8000;
const LARGEST_RECORD = 24 * 1024;

const PROPERTY_KEY = /^[a-z_][\w.$/-]*$/i;
/**
 * Names of private fields. Only the beginning is compared, so `image_count` and `tokens` are left
 * out too.
 */
const PRIVATE_KEY =
  /^(email|prompt|password|token|authorization|secret|cookie|phone|image|video|data_url|media_url|mv_)/i;
const MEDIA_KEY = /^(image|image_url|inline_data|inlineData|b64_json|bytes)$/i;

type Fields = Record<string, unknown>;
type Property = string | number | boolean | null;

/** The fields that may be sent with an event: short values whose names are not private. */
export function sanitizeProperties(fields: object | null | undefined): Record<string, Property> {
  const kept: [string, Property][] = [];
  for (const [name, value] of Object.entries(fields ?? {})) {
    if (kept.length === MOST_PROPERTIES) break;
    const key = name.slice(0, LONGEST_KEY);
    if (!PROPERTY_KEY.test(key) || PRIVATE_KEY.test(key)) continue;
    const property = toProperty(value);
    if (property !== '') kept.push([key, property]);
  }
  return Object.fromEntries(kept);
}

function toProperty(value: unknown): Property {
  if (value === undefined || value === null) return null;
  if (typeof value === 'boolean' || Number.isFinite(value)) return value as boolean | number;
  if (Number.isNaN(value)) return '';
  return redactSensitiveText(value).trim().slice(0, LONGEST_PROPERTY);
}

/** The assistant's input or output without media and keys, cut to a size that can be sent. */
export function sanitizeAiContent(value: unknown, depth = 0): unknown {
  if (value === undefined || value === null) return value;
  if (depth > DEEPEST_LEVEL) return '[truncated]';
  if (typeof value === 'string') {
    const text = redactSensitiveText(value).trim();
    return text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT)}…` : text;
  }
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  if (Array.isArray(value)) {
    return value.slice(0, MOST_ITEMS).map((item) => sanitizeAiContent(item, depth + 1));
  }
  if (typeof value === 'object') return sanitizeRecord(value as Fields, depth);
  return toText(value).slice(0, LONGEST_PROPERTY);
}

function sanitizeRecord(record: Fields, depth: number) {
  const { type, image_url, inlineData, inline_data } = record;
  if (type === 'image' || type === 'image_url' || image_url || inlineData || inline_data) {
    return { type: 'image', placeholder: '[image]' };
  }
  const fields: [string, unknown][] = [];
  let size = 0;
  for (const [key, field] of Object.entries(record)) {
    const isPrivate = PRIVATE_KEY.test(key) || MEDIA_KEY.test(key);
    const told = isPrivate ? '[redacted]' : sanitizeAiContent(field, depth + 1);
    fields.push([isPrivate ? key : key.slice(0, LONGEST_KEY), told]);
    size += JSON.stringify(told)?.length ?? 0;
    // Stop here: the rest would be cut off below anyway, and may be many megabytes.
    if (size > LARGEST_RECORD) break;
  }
  const copy = Object.fromEntries(fields);
  const json = JSON.stringify(copy);
  return json.length > LARGEST_RECORD
    ? { truncated: true, preview: json.slice(0, LONGEST_TEXT) }
    : copy;
}
