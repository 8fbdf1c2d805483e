import { evaluate, type MemberNode, type ObjectNode, parse } from '@humanwhocodes/momoa';
import { addItem, type CommaList, type Range, removeItem } from './comma-list.ts';
import { type ConfigFormat, nest } from './config-format.ts';

const createJsonFormat = (mode: 'jsonc' | 'json5'): ConfigFormat => {
  const read = (text: string) =>
    parse(text.trim() ? text : '{}', { mode, ranges: true, allowTrailingCommas: true });

  const format: ConfigFormat = {
    parse(text) {
      try {
        // Some agents keep megabytes of history in it, which the other reader takes seconds for.
        return JSON.parse(text);
      } catch {
        return evaluate(read(text));
      }
    },

    add(text, path, entry) {
      const { list, depth } = find(read(text), path);
      const [name = '', ...missing] = path.slice(depth);
      const outer = '  '.repeat(depth);
      const value = JSON.stringify(nest(missing, entry), null, 2).replaceAll('\n', `\n${outer}  `);
      const item = `${JSON.stringify(name)}: ${value}`;
      return addItem(text.trim() ? text : '{}', list, item, { own: `${outer}  `, outer });
    },

    remove(text, path) {
      const { list, members, depth } = find(read(text), path.slice(0, -1));
      const index = members.findLastIndex((member) => nameOf(member) === path.at(-1));
      if (depth < path.length - 1 || index < 0) return text;
      // There may be another one, which readers would find now.
      return format.remove(removeItem(text, list, index), path);
    },
  };
  return format;
};

/** With comments and commas at the end, as editors write it. */
export const json = createJsonFormat('jsonc');
export const json5 = createJsonFormat('json5');

const nameOf = ({ name }: MemberNode) => (name.type === 'Identifier' ? name.name : name.value);

/** The innermost object on the way that exists. Of two with the same name readers take the last. */
function find({ body }: ReturnType<typeof parse>, path: readonly string[]) {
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
