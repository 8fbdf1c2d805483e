import type { Page } from 'playwright-core';

/** Opens an empty canvas, and saves the present one if it has to. */
export async function openNewCanvas(window: Page) {
  await window.getByTestId('topbar-projects').click();
  await window.getByTestId('projects-new').click();
  const save = window.getByTestId('topbar-new-save-and-new');
  const hint = window.getByTestId('empty-hint');
  await save.or(hint).first().waitFor();
  // The question goes by itself if the canvas has been saved meanwhile.
  await window.evaluate(
    `document.querySelector('[data-testid="topbar-new-save-and-new"]:enabled')?.click()`,
  );
  await hint.waitFor();
}
