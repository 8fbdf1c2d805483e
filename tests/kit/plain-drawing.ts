import type { Page } from 'playwright-core';

/** Browser switches for fewer processes, which make it start faster. */
export const FEWER_PROCESSES = ['--in-process-gpu', '--enable-features=NetworkServiceInProcess2'];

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
