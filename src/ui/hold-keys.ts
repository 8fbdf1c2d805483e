/**
 * Gives an open panel the keys. When what had them there is gone they stay in the panel, and don't go to
 * a card behind it. The returned function gives them back.
 */
export function holdKeys(panel: HTMLElement, first: HTMLElement = panel) {
  const before = document.activeElement;
  if (!panel.contains(before)) first.focus({ preventScroll: true });
  const keepKeys = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget) return;
    queueMicrotask(() => {
      if (document.activeElement === document.body) panel.focus({ preventScroll: true });
    });
  };
  panel.addEventListener('focusout', keepKeys);
  return () => {
    panel.removeEventListener('focusout', keepKeys);
    const last = document.activeElement;
    if (!(last instanceof HTMLElement) || !panel.contains(last)) return;
    // The panel may still be fading, and what had the keys before may be gone.
    last.blur();
    if (before instanceof HTMLElement) before.focus();
  };
}
