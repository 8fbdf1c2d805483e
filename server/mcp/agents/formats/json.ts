import { evaluate, type MemberNode, type ObjectNode, parse } from '@humanwhocodes/momoa';
import { isObject } from '../../../../shared/fields.ts';
import { parseJson } from '../../../../shared/parse-json.ts';
import { addItem, type CommaList, type Range, removeItem } from './comma-list.ts';
import { type ConfigFormat, wrapInSections } from './config-format.ts';
import { type JsonOutline, outlineJson } from './json-outline.ts';

const createJsonFormat = (mode: 'jsonc' | 'json5'): ConfigFormat => {
  const read = (text: string) =>
    parse(text.trim() ? text : '{}', { mode, ranges: true, allowTrailingCommas: true });

  /** Only texts with comments need the other parser, which takes seconds for megabytes. */
  const outline = (text: string, path: readonly string[]) =>
    isPlainJson(text) ? outlineJson(text, path) : outlineOf(read(text).body as ObjectNode);

  const format: ConfigFormat = {
    // Some agents keep megabytes of history in this file, for which the other parser takes seconds.
    parse: (text) => parseJson(text) ?? evaluate(read(text)),

    add(text, path, entry) {
      const { list, depth } = findDeepestObject(outline(text, path), path);
      const [name = '', ...missing] = path.slice(depth);
      const outer = '  '.repeat(depth);
      const value = JSON.stringify(wrapInSections(missing, entry), null, 2).replaceAll(
        '\n',
        `\n${outer}  `,
      );
      const item = `${JSON.stringify(name)}: ${value}`;
      return addItem(text.trim() ? text : '{}', list, item, { own: `${outer}  `, outer });
    },

    remove(text, path) {
      const sections = path.slice(0, -1);
      const { list, members, depth } = findDeepestObject(outline(text, sections), sections);
      const index = members.findLastIndex(({ name }) => name === path.at(-1));
      if (depth < path.length - 1 || index < 0) return text;
      // The name may occur twice. Once the last one is gone, readers would use the other.
      return format.remove(removeItem(text, list, index), path);
    },
  };
  return format;
};

/** JSON with comments and trailing commas. */
export const json = createJsonFormat('jsonc');
export const json5 = createJsonFormat('json5');

const nameOf = ({ name }: MemberNode) => (name.type === 'Identifier' ? name.name : name.value);

/**
 * The innermost existing object on the path. When a name occurs twice, the last one counts, as for
 * other parsers.
 */
function findDeepestObject(whole: JsonOutline, path: readonly string[]) {
  let object = whole;
  let depth = 0;
  for (const name of path) {
    const value = object.members.findLast((member) => member.name === name)?.value;
    if (!value) break;
    object = value;
    depth += 1;
  }
  const { members } = object;
  const [start, end] = object.range;
  const list: CommaList = {
    inner: [start + 1, end - 1],
    items: members.map(({ range }) => range),
  };
  return { list, members, depth };
}

const outlineOf = (object: ObjectNode): JsonOutline => ({
  range: rangeOf(object),
  members: object.members.map((member) => ({
    name: nameOf(member),
    range: rangeOf(member),
    value: member.value.type === 'Object' ? outlineOf(member.value) : undefined,
  })),
});

const isPlainJson = (text: string) => isObject(parseJson(text));

const rangeOf = ({ range }: { range?: readonly number[] }) => range as unknown as Range;
