import type { Page } from 'playwright-core';

/**
 * Fewer processes start and end sooner. The browser can do without the one that starts the others only
 * where it has no sandbox, as for root.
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

/** Without a graphics card, what shines blurred through a menu costs more than the menu. */
export async function leaveOutBlur(page: Page) {
  await page.addInitScript(noBlur);
  await page.evaluate(noBlur);
}
