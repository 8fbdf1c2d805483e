import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

const testId = (id: string) => `[data-testid="${id}"]`;
const CARD = testId('canvas-node-card');

/** Open menus, dialogs and panels. If there are some, only they are examined, else the whole window. */
const LAYERS = `:popover-open, dialog[open], [role="menu"], ${testId('node-controls')}`;
/** Elements with text directly on the canvas. */
const GROUND = [CARD, testId('group-label'), testId('empty-hint')].join();

/** Hides decorative elements, so that button names are checked without them. */
const WITHOUT_DRAWINGS = '[aria-hidden="true"] { visibility: hidden !important }';

/** Makes all pictures on cards white, the worst background for the text on them. */
const WHITE_PICTURES = `
  *, ::before, ::after { background-image: none !important }
  canvas, ${CARD} :is(img, video) { visibility: hidden !important }
  ${CARD} :has(> :is(img, video)) { background-color: #fff !important }
`;

/** Gives the canvas the opposite brightness of the theme, the worst background for floating panels. */
const GLARING_CANVAS = `
  ${WHITE_PICTURES}
  :is(${GROUND}), :is(${GROUND}) * { visibility: hidden !important }
  ${testId('canvas-background')} { background: #fff !important }
  [data-canvas-theme="light"] ${testId('canvas-background')} { background: #000 !important }
`;

/** The script that examines the page from within. */
const EXAMINE = `async () => {
  const root = document.documentElement;
  const { canvasTheme } = root.dataset;
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets.push(sheet);
  const barriers = [];
  async function examine(found, css, options, theme = canvasTheme) {
    // A menu of the previous test can disappear in the meantime.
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
    document.adoptedStyleSheets.pop();
    root.dataset.canvasTheme = canvasTheme;
  }
  return barriers;
}`;

/** Finds accessibility problems on the screen, in both themes. */
export async function findBarriers(window: Page) {
  if (!(await window.evaluate('"axe" in globalThis'))) await window.evaluate(AXE);
  return window.evaluate<string[]>(`(${EXAMINE})()`);
}
