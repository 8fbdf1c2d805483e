import {
  isMap,
  isPair,
  isScalar,
  isSeq,
  type Node,
  parseDocument,
  stringify,
  type YAMLMap,
  type YAMLSeq,
} from 'yaml';
import { addItem, type CommaList, type Range, removeItem, replaceRange } from './comma-list.ts';
import { type ConfigFormat, wrapInSections } from './config-format.ts';

function read(text: string) {
  // Python's YAML parsers resolve merge keys, and a section added by us would hide a merged one.
  const document = parseDocument(text, { logLevel: 'error', merge: true });
  if (document.errors.length > 0) throw document.errors[0];
  return document;
}

/** Writes YAML without breaking long lines. */
const write = (value: object) => stringify(value, { lineWidth: 0 });

export const yaml: ConfigFormat = {
  parse: (text) => read(text).toJS({ maxAliasCount: 100 }),

  add(text, path, entry) {
    const { map, depth } = findDeepestMapping(text, path);
    const [name = '', ...missing] = path.slice(depth);
    const value = wrapInSections(missing, entry);
    if (!map) return `${withEnd(text)}${write({ [name]: value })}`;
    if (map.flow) return addToFlow(text, map, `${JSON.stringify(name)}: ${JSON.stringify(value)}`);
    return addLines(text, map, write({ [name]: value }));
  },

  remove(text, path) {
    const { map, depth } = findDeepestMapping(text, path.slice(0, -1));
    const index =
      map?.items.findIndex(({ key }) => isScalar(key) && key.value === path.at(-1)) ?? -1;
    return map && depth === path.length - 1 && index >= 0
      ? removeCollectionItem(text, map, index)
      : text;
  },
};

export const addToSequence = (text: string, sequence: YAMLSeq | undefined, value: object) => {
  if (!sequence) return `${withEnd(text)}${write([value])}`;
  if (sequence.flow) return addToFlow(text, sequence, JSON.stringify(value));
  return addLines(text, sequence, write([value]));
};

type Collection = YAMLMap | YAMLSeq;

/** Where an item of a block collection begins: for a list item that is its dash. */
const startOf = (text: string, collection: Collection, index: number) => {
  const [start] = rangeOf(collection.items[index]);
  return isSeq(collection) ? text.lastIndexOf('-', start - 1) : start;
};

export function removeCollectionItem(text: string, collection: Collection, index: number) {
  if (collection.flow) return removeItem(text, listOf(collection), index);
  const start = startOf(text, collection, index);
  const end = endOfLine(text, endOf(collection.items[index]));
  if (collection.items.length > 1) {
    return replaceRange(
      text,
      start - columnOf(text, start),
      text.indexOf('\n', end) + 1 || text.length,
    );
  }
  // A collection needs an item or brackets, or it would become null.
  const empty = isSeq(collection) ? '[]' : '{}';
  const before = text.slice(0, start).trimEnd();
  if (/^[^\n#]*:$/m.test(before.slice(before.lastIndexOf('\n') + 1))) {
    return replaceRange(text, before.length, end, ` ${empty}`);
  }
  // After a comment the brackets need a line of their own, indented further than the name when it
  // is a list.
  return replaceRange(text, start, end, isMap(collection) ? empty : ` ${empty}`);
}

/** The innermost existing mapping on the path, or none in an empty document. */
function findDeepestMapping(text: string, path: readonly string[]) {
  const { contents } = read(text);
  let map: YAMLMap | undefined = isMap(contents) ? contents : undefined;
  let depth = 0;
  for (const name of path) {
    const inner = map?.get(name, true);
    if (!isMap(inner)) break;
    map = inner;
    depth += 1;
  }
  return { map, depth };
}

function rangeOf(item: unknown): Range {
  if (!isPair(item)) return (item as Node).range as unknown as Range;
  const [start] = rangeOf(item.key);
  return [start, item.value ? rangeOf(item.value)[1] : rangeOf(item.key)[1] + 1];
}

/**
 * Where an item's last character is. The range of a collection would include the comments after it.
 */
function endOf(item: unknown): number {
  if (isPair(item) && item.value) return endOf(item.value);
  const last = (isMap(item) || isSeq(item)) && !item.flow && item.items.at(-1);
  return last ? endOf(last) : rangeOf(item)[1];
}

const listOf = (collection: Collection): CommaList => {
  const [start, end] = rangeOf(collection);
  return { inner: [start + 1, end - 1], items: collection.items.map(rangeOf) };
};

function addToFlow(text: string, collection: Collection, item: string) {
  const list = listOf(collection);
  if (list.items.length === 0) return replaceRange(text, ...list.inner, item);
  const own = ' '.repeat(columnOf(text, list.items[0]![0]));
  return addItem(text, list, item, { own, outer: '' });
}

/** The end of the line that contains the position, before its line break. */
function endOfLine(text: string, end: number) {
  const ended = text.slice(0, end).replace(/\r?\n$/, '').length;
  const next = text.slice(ended).search(/\r?\n/);
  return next < 0 ? text.length : ended + next;
}

function addLines(text: string, collection: Collection, lines: string) {
  const indent = ' '.repeat(columnOf(text, rangeOf(collection)[0]));
  const end = endOfLine(text, endOf(collection));
  const added = lines.trimEnd().replace(/^/gm, indent);
  return replaceRange(text, end, end, `\n${added}`);
}

const columnOf = (text: string, at: number) => at - (text.lastIndexOf('\n', at - 1) + 1);

const withEnd = (text: string) => (!text || text.endsWith('\n') ? text : `${text}\n`);
