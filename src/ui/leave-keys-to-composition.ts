/** What browsers report for each key that a text composition has used. */
const COMPOSING = 229;

/**
 * While a word is being composed, as for Japanese or Chinese, its keys belong to it: Enter ends the word and
 * Escape gives it up. Nothing else hears of them.
 */
export function leaveKeysToComposition() {
  const onKey = (event: KeyboardEvent) => {
    if (!event.isComposing && event.keyCode !== COMPOSING) return;
    event.stopImmediatePropagation();
    // The browser itself would close a window or a menu.
    if (event.key === 'Escape') event.preventDefault();
  };
  window.addEventListener('keydown', onKey, { capture: true });
}
