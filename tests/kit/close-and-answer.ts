import type { Page } from 'playwright-core';

/** Presses the close button of a window that asks first, then one of the buttons of its question. */
export async function closeAndAnswer(window: Page, loss: string, button: string) {
  // Otherwise the test's own browser connection would let the page go.
  window.on('dialog', () => {});
  const question = window.context().waitForEvent('page');
  await window.close({ runBeforeUnload: true });
  const dialog = await question;
  await dialog.getByText(loss).waitFor();
  // While the question is still open, the next press would ask nothing.
  const isClosed = dialog.waitForEvent('close');
  await dialog.getByRole('button', { name: button }).click();
  await isClosed;
}
