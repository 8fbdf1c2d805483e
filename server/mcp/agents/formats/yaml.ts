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
import { addItem, type CommaList, cut, type Range, removeItem } from './comma-list.ts';
import { type ConfigFormat, nest } from './config-format.ts';

function read(text: string) {
  const document = parseDocument(text, { logLevel: 'error' });
  if (document.errors.length > 0) throw document.errors[0];
  return document;
}

export const yaml: ConfigFormat = {
  parse: (text) => read(text).toJS({ maxAliasCount: 100 }),

  add(text, path, entry) {
    const { map, depth } = find(text, path);
    const [name = '', ...missing] = path.slice(depth);
    const value = nest(missing, entry);
    if (!map) return `${withEnd(text)}${stringify({ [name]: value })}`;
    if (map.flow) return addToFlow(text, map, `${JSON.stringify(name)}: ${JSON.stringify(value)}`);
    return addLines(text, map, stringify({ [name]: value }));
  },

  remove(text, path) {
    const { map, depth } = find(text, path.slice(0, -1));
    const index =
      map?.items.findIndex(({ key }) => isScalar(key) && key.value === path.at(-1)) ?? -1;
    return map && depth === path.length - 1 && index >= 0 ? removeFrom(text, map, index) : text;
  },
};

export const addToSequence = (text: string, sequence: YAMLSeq | undefined, value: object) => {
  if (!sequence) return `${withEnd(text)}${stringify([value])}`;
  if (sequence.flow) return addToFlow(text, sequence, JSON.stringify(value));
  return addLines(text, sequence, stringify([value]));
};

type Collection = YAMLMap | YAMLSeq;

/** Where an item begins that is none of a flow: for one of a sequence with its dash. */
const startOf = (text: string, collection: Collection, index: number) => {
  const [start] = rangeOf(collection.items[index]);
  return isSeq(collection) ? text.lastIndexOf('-', start - 1) : start;
};

export function removeFrom(text: string, collection: Collection, index: number) {
  if (collection.flow) return removeItem(text, listOf(collection), index);
  const start = startOf(text, collection, index);
  const end = endOfLine(text, rangeOf(collection.items[index])[1]);
  if (collection.items.length > 1) {
    // The first of several may stand behind the dash of a list that it is in.
    const next = index === 0 ? startOf(text, collection, 1) : undefined;
    if (next !== undefined) return cut(text, start, next);
    return cut(text, text.lastIndexOf('\n', start - 1), end);
  }
  // Without any item it would no longer be a collection.
  const before = text.slice(0, start).trimEnd();
  const empty = isSeq(collection) ? '[]' : '{}';
  return `${before}${before ? ' ' : ''}${empty}${text.slice(end)}`;
}

/** The innermost mapping on the way that exists; none in an empty document. */
function find(text: string, path: readonly string[]) {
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

const listOf = (collection: Collection): CommaList => {
  const [start, end] = rangeOf(collection);
  return { inner: [start + 1, end - 1], items: collection.items.map(rangeOf) };
};

function addToFlow(text: string, collection: Collection, item: string) {
  const list = listOf(collection);
  if (list.items.length === 0) return cut(text, ...list.inner, item);
  const own = ' '.repeat(columnOf(text, list.items[0]![0]));
  return addItem(text, list, item, { own, outer: '' });
}

/** The end of the line on which something ends, before its line feed. */
function endOfLine(text: string, end: number) {
  const last = text[end - 1] === '\n' ? end - 1 : end;
  const next = text.indexOf('\n', last);
  return next < 0 ? text.length : next;
}

function addLines(text: string, collection: Collection, lines: string) {
  const indent = ' '.repeat(columnOf(text, startOf(text, collection, 0)));
  const end = endOfLine(text, rangeOf(collection.items.at(-1))[1]);
  const added = lines.trimEnd().replace(/^/gm, indent);
  return cut(text, end, end, `\n${added}`);
}

const columnOf = (text: string, at: number) => at - (text.lastIndexOf('\n', at - 1) + 1);

const withEnd = (text: string) => (!text || text.endsWith('\n') ? text : `${text}\n`);
