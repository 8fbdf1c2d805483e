/**
 * Moves the keyboard focus into an open panel. If the focused element disappears, the focus goes to `rest`
 * in the panel and not to the canvas behind it. Returns the function that gives the focus back.
 */
export function holdKeys(panel: HTMLElement, first: HTMLElement = panel, rest = panel) {
  const before = document.activeElement;
  if (!panel.contains(before)) first.focus({ preventScroll: true });
  const keepKeys = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget) return;
    queueMicrotask(() => {
      if (document.activeElement === document.body) rest.focus({ preventScroll: true });
    });
  };
  panel.addEventListener('focusout', keepKeys);
  return () => {
    panel.removeEventListener('focusout', keepKeys);
    const last = document.activeElement;
    if (!(last instanceof HTMLElement) || !panel.contains(last)) return;
    // The panel may still be fading out, and the element that had the focus before may be gone.
    last.blur();
    if (before instanceof HTMLElement) before.focus();
  };
}
