/** Tells the styles which pictures have been loaded, and which could not be. */
export function markPictures() {
  const mark = ({ target, type }: Event) => {
    if (target instanceof HTMLImageElement) target.dataset.picture = type;
  };
  for (const type of ['load', 'error']) document.addEventListener(type, mark, { capture: true });
}
