import { findNextRow } from './next-row.ts';

/**
 * Moves the keyboard focus into an open panel. If the focused element disappears, the focus goes to the
 * next row of its list or to `rest` in the panel, and not to the canvas behind it. Returns the function
 * that gives the focus back.
 */
export function holdKeys(panel: HTMLElement, first: HTMLElement = panel, rest = panel) {
  const before = document.activeElement;
  if (!panel.contains(before)) first.focus({ preventScroll: true });
  const keepKeys = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget) return;
    const nextRow = findNextRow(target as Element, rest);
    queueMicrotask(() => {
      if (document.activeElement !== document.body) return;
      (nextRow() ?? rest).focus({ preventScroll: true });
    });
  };
  panel.addEventListener('focusout', keepKeys);
  return () => {
    panel.removeEventListener('focusout', keepKeys);
    const last = document.activeElement;
    if (!(last instanceof HTMLElement) || !panel.contains(last)) return;
    // The panel may still be fading out, and the element that had the focus before may be gone.
    last.blur();
    // The canvas itself gives the keys to a card: to the one that is selected by now.
    if (before instanceof HTMLElement && !before.matches('[data-testid="canvas-node"]'))
      before.focus();
  };
}
