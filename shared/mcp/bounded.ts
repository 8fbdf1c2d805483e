import { Failure } from '../failure.ts';

export const MAX_ITEMS = 100;
const DEFAULT_LIMIT = 50;
const MAX_DEPTH = 12;
const MAX_TEXT_LENGTH = 16_000;
export const MAX_TITLE_LENGTH = 200;

export interface Page {
  offset: number;
  limit: number;
}

export function readPage({ offset = 0, limit = DEFAULT_LIMIT }: Record<string, unknown>): Page {
  if (isWhole(offset, 0, Number.MAX_SAFE_INTEGER) && isWhole(limit, 1, MAX_ITEMS)) {
    return { offset, limit };
  }
  throw new Failure('Use offset >= 0 and limit between 1 and 100.');
}

const isWhole = (value: unknown, least: number, most: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;

export function takePage<Item>(items: readonly Item[], { offset, limit }: Page) {
  const end = offset + limit;
  return {
    items: items.slice(offset, end),
    next: end < items.length ? { nextOffset: end } : {},
  };
}

/**
 * A copy of the value that is small enough for an agent to read, without inline media. The paths of
 * everything that was shortened or left out are added to `cutPaths`.
 */
export function bounded(value: unknown, path: string, cutPaths: string[], depth = 0): unknown {
  const cut = <Rest>(rest: Rest) => {
    cutPaths.push(path);
    return rest;
  };
  if (depth > MAX_DEPTH) return cut(undefined);
  if (typeof value === 'string') {
    if (holdsMedia(value)) return cut(undefined);
    return value.length > MAX_TEXT_LENGTH ? cut(value.slice(0, MAX_TEXT_LENGTH)) : value;
  }
  if (typeof value !== 'object' || value === null) return value;
  const within = (entry: unknown, key: string | number) =>
    bounded(entry, `${path}.${key}`, cutPaths, depth + 1);
  if (Array.isArray(value)) {
    const kept = value.length > MAX_ITEMS ? cut(value.slice(0, MAX_ITEMS)) : value;
    return kept.map(within).filter((item) => item !== undefined);
  }
  const entries = Object.entries(value).map(([key, entry]) => [key, within(entry, key)] as const);
  return Object.fromEntries(entries.filter(([, entry]) => entry !== undefined));
}

/**
 * Whether a text contains inline media: a blob address, or "data:" in a word that is followed by a
 * comma.
 */
const holdsMedia = (text: string) =>
  /^blob:/i.test(text) ||
  text
    .split(',')
    .slice(0, -1)
    .some((part) => part.split(/\s/).at(-1)?.toLowerCase().includes('data:'));
