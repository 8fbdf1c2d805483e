/** Whether a dialog is open that blocks everything behind it. */
export const isModalOpen = () =>
  document.querySelector('[aria-modal="true"], dialog:modal') !== null;

/**
 * Whether something over the canvas handles the keys, such as a menu, a dialog or a clip that fills the screen.
 * Tooltips don't.
 */
export const isCanvasCovered = () =>
  isModalOpen() ||
  document.fullscreenElement !== null ||
  document.querySelector(':popover-open:not([role="tooltip"], [data-bystander])') !== null;

/**
 * Whether this belongs to something beside the canvas, such as a lesson's card. Pressing it closes no
 * menu.
 */
export const isBystander = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-bystander]') !== null;

/**
 * Whether this belongs to a panel, a menu or a control that keeps its keys from the canvas, Escape among
 * them. It has `data-owns-keys`; with the value "except-undo", undo still works on the canvas.
 */
export function ownsKeys(target: EventTarget | null, { isUndo = false } = {}) {
  const owner = target instanceof Element && target.closest<HTMLElement>('[data-owns-keys]');
  return owner ? !(isUndo && owner.dataset.ownsKeys === 'except-undo') : false;
}

/** Whether the keys belong to a text field. */
export const isTextEntryTarget = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable ||
    target.closest(
      'input, textarea, select, [contenteditable="true"], [contenteditable="plaintext-only"]',
    ) !== null);
