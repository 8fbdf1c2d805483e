import { evaluate, type MemberNode, type ObjectNode, parse } from '@humanwhocodes/momoa';
import { addItem, type CommaList, type Range, removeItem } from './comma-list.ts';
import { type ConfigFormat, wrapInSections } from './config-format.ts';

const createJsonFormat = (mode: 'jsonc' | 'json5'): ConfigFormat => {
  const read = (text: string) =>
    parse(text.trim() ? text : '{}', { mode, ranges: true, allowTrailingCommas: true });

  const format: ConfigFormat = {
    parse(text) {
      try {
        // Some agents keep megabytes of history in this file, for which the other parser takes
        // seconds.
        return JSON.parse(text);
      } catch {
        return evaluate(read(text));
      }
    },

    add(text, path, entry) {
      const { list, depth } = findDeepestObject(read(text), path);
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
      const { list, members, depth } = findDeepestObject(read(text), path.slice(0, -1));
      const index = members.findLastIndex((member) => nameOf(member) === path.at(-1));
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
function findDeepestObject({ body }: ReturnType<typeof parse>, path: readonly string[]) {
  let object = body as ObjectNode;
  let depth = 0;
  for (const name of path) {
    const value = object.members.findLast((member) => nameOf(member) === name)?.value;
    if (value?.type !== 'Object') break;
    object = value;
    depth += 1;
  }
  const [start, end] = rangeOf(object);
  const list: CommaList = { inner: [start + 1, end - 1], items: object.members.map(rangeOf) };
  return { list, members: object.members, depth };
}

const rangeOf = ({ range }: { range?: readonly number[] }) => range as unknown as Range;
