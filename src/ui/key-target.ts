/** A window that wants an answer first. */
export const isModalOpen = () =>
  document.querySelector('[aria-modal="true"], dialog:modal') !== null;

/** What lies over the canvas takes the keys, Escape above all; what only explains leaves them alone. */
export const isCanvasCovered = () =>
  isModalOpen() || document.querySelector(':popover-open:not([role="tooltip"])') !== null;

/** Controls on the canvas that have keys of their own carry `data-owns-keys`. */
export const ownsKeys = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-owns-keys]') !== null;

/** Wherever somebody writes, the keys belong to the text. */
export const isTextEntryTarget = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable ||
    target.closest(
      'input, textarea, select, [contenteditable="true"], [contenteditable="plaintext-only"]',
    ) !== null);
