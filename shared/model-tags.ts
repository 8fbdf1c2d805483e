import { compactSearchText, normalizeSearchText } from './search-text.ts';

/** A model that can be named in a text. */
export interface ModelTagEntry {
  id: string;
  name: string;
  provider: string;
  kind: 'image' | 'video';
  aliases?: readonly string[];
  recommended?: boolean;
  providerValid?: boolean;
}

export interface ModelTag {
  type: 'model-tag';
  /** The tag exactly as it is written in the text. */
  raw: string;
  label: string;
  id?: string;
  kind?: 'image' | 'video';
}

type ModelTagSegment = { type: 'text'; text: string } | ModelTag;

interface Range {
  start: number;
  end: number;
}

/** The invisible character before and after the short form of a tag. */
const MARK = '\u2063';
/**
 * Finds both forms of a tag. The limit of 1000 characters keeps the search for a missing "]" from
 * running through a long text again and again.
 */
const TAG = new RegExp(`@model\\[([^\\]]{1,1000})\\]|${MARK}([^${MARK}]+)${MARK}`, 'g');

const dashed = (name: string) => name.trim().replace(/\s+/g, '-');
const labelOf = ({ provider, name }: ModelTagEntry) => `${provider}/${dashed(name)}`;

/**
 * A label in the form in which labels are compared: two labels with the same key name the same
 * model.
 */
export const normalizeModelTagKey = (label: string) =>
  label.toLowerCase().replace(/\s+/g, '').replaceAll('_', '-');

/** The full form of a tag, with the model's label, kind and id. */
export const formatModelTagToken = (entry: ModelTagEntry) =>
  `@model[${labelOf(entry)} | ${entry.kind} | id=${entry.id}]`;

/** The short form of a tag, which people see while they write. */
export const formatModelTagChip = (entry: ModelTagEntry) => `${MARK}${labelOf(entry)}${MARK}`;

export const findModelTagRanges = (text: string): Range[] =>
  [...text.matchAll(TAG)].map(({ 0: raw, index }) => ({ start: index, end: index + raw.length }));

export function splitModelTagSegments(text: string): ModelTagSegment[] {
  const segments: ModelTagSegment[] = [];
  let end = 0;
  for (const match of text.matchAll(TAG)) {
    if (match.index > end) segments.push({ type: 'text', text: text.slice(end, match.index) });
    segments.push(readTag(match[0], match[1] ?? match[2] ?? ''));
    end = match.index + match[0].length;
  }
  if (end < text.length || segments.length === 0) {
    segments.push({ type: 'text', text: text.slice(end) });
  }
  return segments;
}

function readTag(raw: string, inner: string): ModelTag {
  const pieces = inner
    .split('|')
    .map((piece) => piece.trim())
    .filter(Boolean);
  const id = pieces.find((piece) => /^id=./.test(piece))?.slice('id='.length);
  const kind = pieces.find((piece) => piece === 'image' || piece === 'video');
  return {
    type: 'model-tag',
    raw,
    label: readLabel(pieces[0] ?? inner.trim()),
    ...(id && { id }),
    ...(kind && { kind }),
  };
}

/** Reads the label of a tag. "provider > name" becomes "provider/name". */
function readLabel(label: string) {
  if (label.includes('/')) return label;
  const parts = label.split('>').map((part) => part.trim());
  const [provider, name] = parts;
  return parts.length === 2 && provider && name ? `${provider}/${dashed(name)}` : label;
}

/** Replaces tags without an id by their full form, if their model is known. */
export function canonicalizeModelTags(text: string, entries: readonly ModelTagEntry[]) {
  const byKey = new Map<string, ModelTagEntry>();
  for (const entry of entries) {
    const key = normalizeModelTagKey(labelOf(entry));
    if (!byKey.has(key)) byKey.set(key, entry);
  }
  return text.replace(TAG, (raw: string, full?: string, short?: string) => {
    if (full && /\|\s*id=/.test(full)) return raw;
    const label = full === undefined ? (short ?? '') : (full.split('|')[0] ?? '');
    const entry = byKey.get(normalizeModelTagKey(readLabel(label.trim())));
    return entry ? formatModelTagToken(entry) : raw;
  });
}

/** Replaces a part of the text by a model's tag and one space. */
export function insertModelTagChip(text: string, { start, end }: Range, entry: ModelTagEntry) {
  const chip = `${formatModelTagChip(entry)} `;
  const rest = text.slice(end).replace(/^\s/, '');
  return { value: text.slice(0, start) + chip + rest, cursorIndex: start + chip.length };
}

/** The "/word" that is being typed at the cursor, such as "/veo". */
export function findSlashQuery(text: string, cursor: number) {
  const end = Math.min(Math.max(cursor, 0), text.length);
  const query = /(?:^|\s)\/([^\s/]*)$/.exec(text.slice(0, end))?.[1];
  return query === undefined ? undefined : { start: end - query.length - 1, end, query };
}

/** How well a model matches a search: 0 is best, undefined is no match. */
export function scoreModelTagMatch(entry: ModelTagEntry, query: string): number | undefined {
  if (!query) return entry.recommended ? 0 : 4;
  const words = normalizeSearchText(query);
  const compact = compactSearchText(query);
  const { provider, name, id, kind, aliases = [] } = entry;
  const start = [provider, name, id].findIndex((text) =>
    normalizeSearchText(text).startsWith(words),
  );
  if (start >= 0) return start;
  const keys = [provider, name, id, kind, ...aliases, `${provider} ${name}`, `${provider} ${id}`];
  const isFound = keys.some(
    (key) => normalizeSearchText(key).includes(words) || compactSearchText(key).includes(compact),
  );
  return isFound ? 3 : undefined;
}
