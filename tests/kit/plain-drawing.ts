import type { Page } from 'playwright-core';
import { DISABLED_FEATURES } from '../../sandbox/desktop/chromium.ts';

/** Browser switches for fewer processes, which make it start faster. */
export const FEWER_PROCESSES = [
  '--in-process-gpu',
  '--enable-features=NetworkServiceInProcess2',
  '--no-unsandboxed-zygote',
];

/** The same for the application's browser. Of two lists of disabled features, it takes only the last. */
export const WINDOW_SWITCHES = [
  ...FEWER_PROCESSES,
  `--disable-features=${[...DISABLED_FEATURES, 'AudioServiceOutOfProcess']}`,
];

const noBlur = `(() => {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync('*, ::before, ::after, ::backdrop { backdrop-filter: none !important }');
  document.adoptedStyleSheets.push(sheet);
})()`;

/** Removes blurred backgrounds, which take long to draw without a graphics card. */
export async function removeBlur(page: Page) {
  await page.addInitScript(noBlur);
  await page.evaluate(noBlur);
}
