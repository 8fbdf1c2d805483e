import type { Page } from 'playwright-core';

/**
 * Waits for something that is there for a moment only. The page itself looks at each frame, while a locator
 * looks twice a second. Begin before doing what brings it.
 */
export const glimpse = (page: Page, selector: string, words = '') =>
  page.evaluate(`new Promise((seen) => {
    const look = () => {
      const all = [...document.querySelectorAll(${JSON.stringify(selector)})];
      if (all.some(({ textContent }) => textContent.includes(${JSON.stringify(words)}))) seen();
      else requestAnimationFrame(look);
    };
    look();
  })`);
