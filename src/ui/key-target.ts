/** A window that wants an answer first. */
export const isModalOpen = () =>
  document.querySelector('[aria-modal="true"], dialog:modal') !== null;

/** What lies over the canvas takes the keys, Escape above all; what only explains leaves them alone. */
export const isCanvasCovered = () =>
  isModalOpen() ||
  document.querySelector(':popover-open:not([role="tooltip"], [data-bystander])') !== null;

/** What stands beside the work, like a lesson: menus stay open when it is pressed, and it keeps the focus. */
export const isBystander = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-bystander]') !== null;

/**
 * Controls on the canvas that have keys of their own carry `data-owns-keys`; with "except-undo", what was
 * done on the canvas can still be taken back from there.
 */
export function ownsKeys(target: EventTarget | null, { isUndo = false } = {}) {
  const owner = target instanceof Element && target.closest<HTMLElement>('[data-owns-keys]');
  return owner ? !(isUndo && owner.dataset.ownsKeys === 'except-undo') : false;
}

/** Wherever somebody writes, the keys belong to the text. */
export const isTextEntryTarget = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable ||
    target.closest(
      'input, textarea, select, [contenteditable="true"], [contenteditable="plaintext-only"]',
    ) !== null);
