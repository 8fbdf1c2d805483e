import type { Page } from 'playwright-core';

/** What the browser has recorded of this category while the work was done, in the page and around it. */
export async function traceEvents<Event>(
  window: Page,
  category: string,
  during: () => Promise<unknown>,
): Promise<Event[]> {
  const browser = window.context().browser()!;
  // Without "-*", many other events would be recorded as well.
  await browser.startTracing(window, { categories: ['-*', category] });
  await during();
  return JSON.parse(String(await browser.stopTracing())).traceEvents;
}
