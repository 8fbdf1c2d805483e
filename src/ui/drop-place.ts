/** Says over an element what dropping there would do; without words it says nothing any more. */
export function promiseDrop(element: HTMLElement, promise = '') {
  if (promise) element.dataset.dropping = promise;
  else delete element.dataset.dropping;
}
