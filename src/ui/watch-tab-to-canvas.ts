/**
 * Calls back when Tab leads to the canvas, which an open panel would cover. Returns the function that stops
 * listening.
 */
export function watchTabToCanvas(onArrival: () => void) {
  const onKey = ({ key }: KeyboardEvent) => {
    if (key !== 'Tab') return;
    // The browser moves the focus after this.
    setTimeout(() => {
      if (document.activeElement?.closest('#canvas-background')) onArrival();
    });
  };
  window.addEventListener('keydown', onKey, { capture: true });
  return () => window.removeEventListener('keydown', onKey, { capture: true });
}
