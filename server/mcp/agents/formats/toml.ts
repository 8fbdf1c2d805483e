/*
 * Edits single entries in TOML text by the positions of the parsed nodes, so the rest is never
 * written anew. Adding uses an inline table that already lies on the path, or else appends a table
 * at the end. Removing cuts matching tables and keys one at a time and calls itself on the shorter
 * text, because one entry may be spread over several of them.
 */
import { type AST, getStaticTOMLValue, parseTOML, traverseNodes } from 'toml-eslint-parser';
import { addItem, type CommaList, removeItem, replaceRange } from './comma-list.ts';
import { type ConfigFormat, startsWith, wrapInSections } from './config-format.ts';

export const toml: ConfigFormat = {
  parse(text) {
    const program = parseTOML(text);
    traverseNodes(program, {
      enterNode(node) {
        // The library would write this key into the prototype that all objects share.
        if (node.type === 'TOMLKey' && namesOf(node).includes('__proto__')) {
          throw new Error('A name is not supported');
        }
      },
      leaveNode() {},
    });
    return getStaticTOMLValue(program);
  },

  add(text, path, entry) {
    // TOML forbids extending an inline table from outside its braces, so an entry below one must
    // go inside.
    const inline = [...entriesOf(text)].find(
      ({ names, entry: { value } }) => value.type === 'TOMLInlineTable' && startsWith(path, names),
    );
    if (inline) {
      const { list, depth } = descend(
        inline.entry.value as AST.TOMLInlineTable,
        inline.names,
        path,
      );
      // For mcp = { n = 1 } the depth is 1, so servers becomes the name of the item and Morlavex
      // is wrapped inside its value.
      const [name = '', ...missing] = path.slice(depth);
      const item = `${write(name)} = ${inlineValue(wrapInSections(missing, entry))}`;
      // An inline table must stay on one line.
      return list.items.length > 0
        ? addItem(text, list, item, { own: ' ', outer: ' ' })
        : replaceRange(text, ...list.inner, ` ${item} `);
    }
    // Puts an empty line before the new table, whether or not the text ends with a line break.
    const start = text.trim() ? (text.endsWith('\n') ? '\n' : '\n\n') : '';
    const lines = Object.entries(entry).map(
      ([name, value]) => `${write(name)} = ${inlineValue(value)}`,
    );
    const table = `${start}[${path.map(write).join('.')}]\n${lines.join('\n')}\n`;
    return replaceRange(text, text.length, text.length, table);
  },

  remove(text, path) {
    const [top] = parseTOML(text).body;
    // Subtables match too, such as [mcp.servers.Morlavex.headers].
    const table = top.body.find(
      (node) => node.type === 'TOMLTable' && startsWith(node.resolvedKey, path),
    );
    // Positions are stale after a cut, so the next call parses again. The text shrinks each time,
    // which ends the recursion.
    if (table) return toml.remove(cutLines(text, table.range), path);
    for (const { names, entry } of entriesOf(text)) {
      // Catches dotted keys: servers.Morlavex.url under [mcp] has the full name
      // mcp.servers.Morlavex.url.
      if (startsWith(names, path)) return toml.remove(cutLines(text, entry.range), path);
      if (entry.value.type !== 'TOMLInlineTable' || !startsWith(path, names)) continue;
      const { list, items, depth } = descend(entry.value, names, path.slice(0, -1));
      const index = items.findIndex((item) => namesOf(item.key)[0] === path.at(-1));
      // The depth must reach the parent. In mcp = { Morlavex = {} } it is 1 instead of 2, so that
      // item of the same name stays.
      if (depth === path.length - 1 && index >= 0) return removeItem(text, list, index);
    }
    return text;
  },
};

/**
 * A quoted "x.y" is one name, while a bare x.y gives two.
 */
const namesOf = ({ keys }: AST.TOMLKey) =>
  keys.map((key) => (key.type === 'TOMLBare' ? key.name : key.value));

/** All key-value pairs of the file, each with its full name. */
function* entriesOf(text: string) {
  const [top] = parseTOML(text).body;
  for (const node of top.body) {
    const inTable = node.type === 'TOMLTable';
    // A pair outside any table is a node itself, so it is treated as a list of one.
    for (const entry of inTable ? node.body : [node]) {
      yield { names: [...(inTable ? node.resolvedKey : []), ...namesOf(entry.key)], entry };
    }
  }
}

/**
 * Follows the path through nested inline tables, starting below the names that led to the first.
 * The depth counts the names covered, so path[depth] is the first one still missing.
 */
function descend(table: AST.TOMLInlineTable, names: readonly unknown[], path: readonly string[]) {
  let inner = table;
  let depth = names.length;
  for (const name of path.slice(depth)) {
    const value = inner.body.find(
      ({ key }) => namesOf(key)[0] === name && key.keys.length === 1,
    )?.value;
    if (value?.type !== 'TOMLInlineTable') break;
    inner = value;
    depth += 1;
  }
  const [start, end] = inner.range;
  const list: CommaList = {
    inner: [start + 1, end - 1],
    items: inner.body.map(({ range }) => range),
  };
  return { list, items: inner.body, depth };
}

/**
 * Removes all lines of a node with the comment at their end, and one of the two empty lines around
 * them.
 */
function cutLines(text: string, [from, to]: readonly [number, number]) {
  const start = text.lastIndexOf('\n', from - 1) + 1;
  // Without a line break after the node, indexOf gives -1 and the sum is 0, so the cut runs to the
  // end of the text.
  const end = text.indexOf('\n', to) + 1 || text.length;
  const [, empty = ''] = /\n(\r?\n)$/.exec(text.slice(0, start)) ?? [];
  const isBetween = /^(?:\r?\n|$)/.test(text.slice(end));
  // The empty line before the node goes only if another one or the end of the text follows.
  // Otherwise it still separates the neighbours.
  return replaceRange(text, isBetween ? start - empty.length : start, end);
}

const write = (name: string) => (/^[\w-]+$/.test(name) ? name : JSON.stringify(name));

/**
 * Calls itself for nested objects, which keeps them on one line: {a: {b: true}} becomes { a = { b
 * = true } }.
 */
function inlineValue(value: unknown): string {
  if (typeof value !== 'object' || !value) return JSON.stringify(value);
  const items = Object.entries(value).map(
    ([name, item]) => `${write(name)} = ${inlineValue(item)}`,
  );
  return `{ ${items.join(', ')} }`;
}
