/**
 * Keeps the repeats of a held Enter or Escape key to the element where it was pressed. Otherwise the key
 * that asks a question would answer it too.
 */
export function confineHeldKeys() {
  let pressedAt: EventTarget | null = null;
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    if (!event.repeat) pressedAt = event.target;
    else if (event.target !== pressedAt) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  window.addEventListener('keydown', onKey, { capture: true });
}
