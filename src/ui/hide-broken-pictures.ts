/** Hides pictures that could not be loaded. The browser would show a sign and a frame of its own. */
export function hideBrokenPictures() {
  const mark = ({ target, type }: Event) => {
    if (target instanceof HTMLImageElement) {
      target.toggleAttribute('data-broken', type === 'error');
    }
  };
  for (const type of ['load', 'error']) document.addEventListener(type, mark, { capture: true });
}
