import type { Page } from 'playwright-core';

/**
 * Browser switches for fewer processes, which makes it start and end faster. Without the zygote process
 * it works only when it has no sandbox, as for root.
 */
export const FEWER_PROCESSES = [
  '--in-process-gpu',
  ...(process.getuid?.() === 0 ? ['--no-zygote'] : []),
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
