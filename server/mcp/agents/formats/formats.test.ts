/*
 * Holds all four formats to the same contract: an added entry changes the parsed data only at its
 * path, and removing it gives back the servers that were there before. Each sample text runs as a
 * case of its own with the format it belongs to. Within a case, the later checks work on the text
 * that add returned.
 */
import { expect, test } from 'vitest';
import type { ConfigFormat } from './config-format.ts';
import { json, json5 } from './json.ts';
import { toml } from './toml.ts';
import { yaml } from './yaml.ts';

const formats = { json, json5, toml, yaml };
/**
 * The slashes in the URL could pass for a comment, the quote needs escaping, and the nested object
 * and the boolean cover values other than strings.
 */
const entry = { url: 'http://127.0.0.1:1/mcp', headers: { Authorization: 'Bearer é"' }, on: true };
const path = ['mcp', 'servers', 'Morlavex'];

/**
 * Builds the expected data independently of the formats. Null or missing levels count as empty:
 * {a: 1} with the path x, y and the value 2 gives {a: 1, x: {y: 2}}.
 */
const setIn = (data: unknown, [name = '', ...rest]: readonly string[], value: unknown): object => {
  const inner = (data ?? {}) as Record<string, unknown>;
  return { ...inner, [name]: rest.length > 0 ? setIn(inner[name], rest, value) : value };
};

/**
 * The type demands samples for each format. Numbers such as 12345678901234567890 don't fit a
 * JavaScript number exactly, so writing them anew from parsed data would show up in the word
 * search.
 */
const ODD: Record<keyof typeof formats, string[]> = {
  json: [
    '',
    '{}\n',
    '{ }',
    '{ // nothing yet\n}\n',
    '{"a":12345678901234567890,"b":[1, 2]}',
    '{\n\t"a": 1, // one\n\t"mcp": {"servers": {}} /* two */\n}\n',
    '{\n  "mcp": {\n    "servers": {\n      "x": {"url": "//y,"}, // why\n    },\n  },\n}\n',
    '{"mcp":{"servers":{"x":{}}},"z":"}"}',
    '{\r\n  "mcp": {\r\n    "servers": { "x": null }\r\n  }\r\n}\r\n',
  ],
  json5: [
    "{a: 'b', // c\n mcp: {servers: {x: {url: 'y',},},},}",
    "{\n  // a\n  mcp: { servers: { 'x': +1, }, port: 0xff },\n}\n",
  ],
  toml: [
    '',
    '# only words\n',
    'a = 0x1F\nwhen = 1979-05-27T07:32:00Z # then',
    '[mcp.servers.x]\nurl = "y" # why\n\n[[list]]\nb = 2\n# end\n',
    '[mcp]\nservers.x.url = "y"\n\n[other]\nc = """\n[mcp.servers.Morlavex]\n"""\n',
    'mcp = { servers = { x = { url = "y" } }, n = 1 }\n',
    'mcp = { }\n[z]\n',
    '[mcp.servers]\n"x.y" = { a = [1,\n 2] }\n',
  ],
  yaml: [
    '',
    '# only words\n',
    'a: 0777\nb: 12345678901234567890 # long\n',
    'mcp:\n    servers:\n        x:\n            url: y # why\n\n# end\n',
    'mcp:\n  servers: {x: {url: y}}\nz: |\n  long\n  words\n',
    'mcp:\n  servers: {}\n',
    'mcp:\n  servers:\n    x: !custom {a: 1}\n    y: |\n      words\nz: &a [1]\nq: *a',
    '{mcp: {servers: {x: 1}}, "z": 2}\n',
  ],
};

const cases = Object.entries(ODD).flatMap(([name, texts]) =>
  texts.map((text) => [name, text, formats[name as keyof typeof formats]] as const),
);

test.each<readonly [string, string, ConfigFormat]>(cases)(
  'an entry comes into and out of %s %j, and nothing else changes',
  (_, text, format) => {
    const before = text.trim() ? format.parse(text) : {};
    const added = format.add(text, path, entry);
    expect(format.parse(added)).toEqual(setIn(before, path, entry));
    // Everything that was in the file is still there, unchanged.
    const words = text.match(/[\w"'.:#/[\]=!&*|-]+/g) ?? [];
    let at = 0;
    // Each search starts behind the previous match, which checks the order too: the words of "a b"
    // aren't all found in "b a".
    for (const word of words) {
      at = added.indexOf(word, at);
      expect(at, word).toBeGreaterThanOrEqual(0);
      at += word.length;
    }
    const removed = format.remove(added, path);
    const data = format.parse(removed) as { mcp?: { servers?: object } };
    // Sections that add created may stay behind empty, so a missing one equals an empty one.
    expect(data?.mcp?.servers ?? {}).toEqual((before as typeof data)?.mcp?.servers ?? {});
    // Texts are compared only if the servers section existed before, and blanks are ignored
    // because the layout may shift.
    if (words.length > 0 && (before as typeof data)?.mcp?.servers) {
      expect(removed.replace(/\s/g, '')).toBe(text.replace(/\s/g, ''));
    }
    expect(format.remove(removed, path)).toBe(removed);
  },
);
