import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

const testId = (id: string) => `[data-testid="${id}"]`;
const CARD = testId('canvas-node-card');

/** Whatever has opened on top. While nothing has, the whole window is looked at. */
const LAYERS = `:popover-open, dialog[open], [role="menu"], ${testId('node-controls')}`;
/** Where words lie on the canvas itself. */
const GROUND = [CARD, testId('group-label'), testId('empty-hint')].join();

/** What is only drawn need not be in the name of the button that it is drawn on. */
const WITHOUT_DRAWINGS = '[aria-hidden="true"] { visibility: hidden !important }';

/** Words are measured against the worst that may lie under them: on a card, a white picture... */
const WHITE_PICTURES = `
  *, ::before, ::after { background-image: none !important }
  canvas, ${CARD} :is(img, video) { visibility: hidden !important }
  ${CARD} :has(> :is(img, video)) { background-color: #fff !important }
`;

/** ...and under what floats, a canvas as bright or as dark as the theme isn't. */
const GLARING_CANVAS = `
  ${WHITE_PICTURES}
  :is(${GROUND}), :is(${GROUND}) * { visibility: hidden !important }
  ${testId('canvas-background')} { background: #fff !important }
  [data-canvas-theme="light"] ${testId('canvas-background')} { background: #000 !important }
`;

/** Runs in the page. */
const EXAMINE = `async () => {
  const root = document.documentElement;
  const { canvasTheme } = root.dataset;
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets = [sheet];
  const barriers = [];
  async function examine(found, css, options, theme = canvasTheme) {
    // A menu of the place before may have faded away meanwhile.
    const elements = found.filter((element) => element.isConnected);
    if (elements.length === 0) return;
    sheet.replaceSync(css);
    root.dataset.canvasTheme = theme;
    const { violations } = await axe.run(elements, { resultTypes: ['violations'], ...options });
    for (const { id, nodes } of violations) {
      for (const { html, failureSummary } of nodes) {
        barriers.push([id, theme, html.slice(0, 200), failureSummary].join(' | '));
      }
    }
  }

  const layers = [...document.querySelectorAll(${JSON.stringify(LAYERS)})];
  const shown = layers.length > 0 ? layers : [root];
  const ground = layers.length > 0 ? [] : [...document.querySelectorAll(${JSON.stringify(GROUND)})];
  const visual = ['color-contrast', 'aria-hidden-focus'];
  const rules = Object.fromEntries(visual.map((rule) => [rule, { enabled: false }]));
  const checks = { 'color-contrast': { options: { ignorePseudo: true } } };
  try {
    await examine(shown, ${JSON.stringify(WITHOUT_DRAWINGS)}, { rules });
    for (const theme of ['dark', 'light']) {
      await examine(shown, ${JSON.stringify(GLARING_CANVAS)}, { runOnly: visual, checks }, theme);
      await examine(ground, ${JSON.stringify(WHITE_PICTURES)}, { runOnly: visual, checks }, theme);
    }
  } finally {
    document.adoptedStyleSheets = [];
    root.dataset.canvasTheme = canvasTheme;
  }
  return barriers;
}`;

/** What on the screen would stop somebody who sees little, or nothing, in either theme. */
export async function findBarriers(window: Page) {
  if (!(await window.evaluate('"axe" in globalThis'))) await window.evaluate(AXE);
  return window.evaluate<string[]>(`(${EXAMINE})()`);
}
