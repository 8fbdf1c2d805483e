import type { Page } from 'playwright-core';

/** Adds a card where the canvas is double-clicked, and writes its prompt. */
export async function addCard(page: Page, { x = 400, y = 300, type = 'image', prompt = '' } = {}) {
  await page.getByTestId('canvas-background').dblclick({ position: { x, y } });
  await page.getByTestId(`context-menu-item-${type}`).click();
  if (prompt) await page.getByTestId('node-prompt-input').fill(prompt);
}
