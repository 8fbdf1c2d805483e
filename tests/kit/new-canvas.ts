import type { Page } from 'playwright-core';

/** Opens an empty canvas, and saves the present one if it has to. */
export async function openNewCanvas(window: Page) {
  await window.getByTestId('topbar-projects').click();
  await window.getByTestId('projects-new').click();
  const save = window.getByTestId('topbar-new-save-and-new');
  const hint = window.getByTestId('empty-hint');
  await save.or(hint).waitFor();
  if (await save.isVisible()) await save.click();
  await hint.waitFor();
}
