/*
 * Holds the limits on what analytics may be told. `redactSensitiveText` is checked on single
 * texts, `sanitizeProperties` on flat event properties, and `sanitizeAiContent` on nested messages
 * and tool data. The expected values spell out the limits on length, count, depth and total size,
 * so a changed limit has to be changed here too.
 */
import { expect, test } from 'vitest';
import { redactSensitiveText } from './redact.ts';
import { sanitizeAiContent, sanitizeProperties } from './sanitize.ts';

// Several rows are near misses that must stay: a "token=" in the path and not in the query, a
// bearer token of under eight characters, "sk-" within a word, and an address without a dot in its
// domain.
test.each([
  // Words fit the encoding too, up to the first other character.
  ['see data:image/png;base64,AA+/== a cat, please', 'see [image], please'],
  ['at https://x.example/a?b=1&X-Amz-Signature=ab now', 'at [signed-url] now'],
  ['at https://x.example/token=a?b=1 now', 'at https://x.example/token=a?b=1 now'],
  ['bearer  abcd.efgh', 'Bearer [redacted]'],
  ['Bearer abc', 'Bearer abc'],
  ['key sk-12345678 and risk-12345678', 'key [redacted] and risk-12345678'],
  ['a.b@x.example_c@y.example', '[redacted][redacted]'],
  ['me@localhost', 'me@localhost'],
  ["ENOENT: '/home/ada/library/a.png', open", "ENOENT: '[path]', open"],
  ['at file:///Users/ada/dist/a.js:1 and C:\\Users\\ada\\b.png', 'at [path] and [path]'],
  ['https://x.example/home', 'https://x.example/home'],
  [Object.create(null), ''],
  [undefined, ''],
])('%j is told as %j', (text, told) => {
  expect(redactSensitiveText(text)).toBe(told);
});

// A pattern that backtracks or recurses for each letter would fail on 20 million of them. The
// replacements are 7 to 17 characters long, from "[image]" to "Bearer [redacted]", and the plain
// text comes back whole.
test('a text of many megabytes is read in one go', () => {
  for (const start of ['data:image/png;base64,', 'Bearer ', 'sk-', '']) {
    expect(redactSensitiveText(`${start}${'A'.repeat(2e7)}`)).toMatch(start ? /^.{7,17}$/ : /^A+$/);
  }
});

test('properties are short values under harmless names', () => {
  const kept = {
    none: null,
    zero: 0,
    no: false,
    endless: 'Infinity',
    'a.b/c-$d': 'x',
    long: 'y'.repeat(256),
    ['k'.repeat(64)]: 1,
  };
  // The name alone condemns the first entries, even with a number as the value. The last two have
  // a harmless name but a value that says nothing.
  const dropped = {
    image_count: 1,
    tokens: 2,
    Prompt: 'a',
    eMail: 'a',
    mv_key: 'a',
    MV_key: 'a',
    $set: 'a',
    '1st': 'a',
    'a b': 'a',
    blank: ' ',
    nan: Number.NaN,
  };
  // The undefined value must come back as null, and the long text trimmed and cut to 256
  // characters.
  const given = { ...kept, none: undefined, long: ` ${'y'.repeat(300)}`, ...dropped };
  // The name of 70 letters is cut to 64 and so coincides with the one in `kept`.
  expect(sanitizeProperties({ ...given, ['k'.repeat(70)]: 1 })).toEqual(kept);

  // The dropped `prompt` takes none of the 48 places, so the last name is `k47` and not `k46`.
  const many = Array.from({ length: 60 }, (_, position) => [`k${position}`, position]);
  const names = Object.keys(sanitizeProperties({ prompt: 'a', ...Object.fromEntries(many) }));
  expect([names.length, names.at(-1)]).toEqual([48, 'k47']);
  expect(sanitizeProperties(undefined)).toEqual({});
});

/**
 * `nested(2)` is `[['end']]`: a text within as many lists as there are levels.
 */
const nested = (levels: number): unknown => (levels === 0 ? 'end' : [nested(levels - 1)]);
const cyclic: unknown[] = [];
// A list that contains itself has no end, so only the depth limit stops the walk.
cyclic.push(cyclic);

// A text within six lists survives, and within seven it is replaced. Long texts are marked with
// "…", whereas a list loses its entries after the 32nd without a mark. An empty `image_url` makes
// no picture, but its name still gets it redacted.
test.each([
  ['a missing value', null, null],
  ['a text', ' me@x.example ', '[redacted]'],
  ['the longest text', 'a'.repeat(8000), 'a'.repeat(8000)],
  ['a longer text', 'a'.repeat(8001), `${'a'.repeat(8000)}…`],
  ['a list', Array(40).fill(1), Array(32).fill(1)],
  [
    'a picture',
    { type: 'image_url', image_url: { url: 'x' } },
    { type: 'image', placeholder: '[image]' },
  ],
  ['inline media', [{ inlineData: { data: 'AA' } }], [{ type: 'image', placeholder: '[image]' }]],
  ['no media at all', { image_url: '', text: 'a' }, { image_url: '[redacted]', text: 'a' }],
  [
    'private fields',
    { b64_json: 'AA', Bytes: 'AA', password: 'p', tokens: 3, role: 'user' },
    {
      b64_json: '[redacted]',
      Bytes: '[redacted]',
      password: '[redacted]',
      tokens: '[redacted]',
      role: 'user',
    },
  ],
  ['the deepest level', nested(6), nested(6)],
  ['a deeper level', nested(7), [[[[[[['[truncated]']]]]]]]],
  ['a cycle', cyclic, [[[[[[['[truncated]']]]]]]]],
  ['a function', () => 1, '() => 1'],
])('the assistant content keeps %s within its limits', (_name, content, told) => {
  expect(sanitizeAiContent(content)).toEqual(told);
});

// Three texts of 8000 characters come to 24,022 as JSON, below the 24,576 allowed, and a fourth
// exceeds that. The preview is the JSON's first 8000 characters, of which `{"a":"` takes six.
test('a record above 24 KiB is told by its beginning', () => {
  const text = 'a'.repeat(8000);
  const fits = { a: text, b: text, c: text };
  expect(sanitizeAiContent(fits)).toEqual(fits);
  expect(sanitizeAiContent({ ...fits, d: text })).toEqual({
    truncated: true,
    preview: `{"a":"${text}`.slice(0, 8000),
  });
});
