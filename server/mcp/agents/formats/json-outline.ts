import type { Range } from './comma-list.ts';

/** An object in a JSON text: its place, and the names and places of its members. */
export interface JsonOutline {
  range: Range;
  members: readonly { name: string; range: Range; value: JsonOutline | undefined }[];
}

const TOKEN = /"[^"\\]*(?:\\.[^"\\]*)*"|[[\]{},]/g;

/**
 * Finds the members of the objects along the path in a valid JSON text. Other values are skipped without
 * parsing them, so that even files of many megabytes take only milliseconds.
 */
export function outlineJson(text: string, path: readonly string[]): JsonOutline {
  return scan(text, text.indexOf('{'), path);
}

function scan(text: string, start: number, [next, ...rest]: readonly string[]): JsonOutline {
  const members: { name: string; range: Range; valueAt: number }[] = [];
  let member: { name: string; start: number; valueAt: number } | undefined;
  let depth = 0;
  let end = start + 1;
  TOKEN.lastIndex = end;
  for (let token = TOKEN.exec(text); token; token = TOKEN.exec(text)) {
    const [found] = token;
    const isInside = depth > 0;
    if (found === '{' || found === '[') depth += 1;
    else if (isInside && (found === '}' || found === ']')) depth -= 1;
    else if (!isInside && found.startsWith('"') && !member) {
      const valueAt = text.indexOf(':', TOKEN.lastIndex) + 1;
      member = { name: JSON.parse(found), start: token.index, valueAt };
    } else if (!isInside && (found === ',' || found === '}')) {
      if (member) {
        const length = text.slice(member.start, token.index).trimEnd().length;
        const { name, valueAt } = member;
        members.push({ name, valueAt, range: [member.start, member.start + length] });
      }
      member = undefined;
      end = token.index + 1;
      if (found === '}') break;
    }
  }
  return {
    range: [start, end],
    members: members.map(({ name, range, valueAt }) => {
      const begin = valueAt + text.slice(valueAt, range[1]).search(/\S/);
      const isOnPath = name === next && text[begin] === '{';
      return { name, range, value: isOnPath ? scan(text, begin, rest) : undefined };
    }),
  };
}
