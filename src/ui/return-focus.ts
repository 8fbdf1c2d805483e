/**
 * Gives the focus back to a control that was disabled for a while, such as the button that has begun
 * something. The browser removes it, and the keys would start again at the beginning. Returns the function
 * that ends this.
 */
export function returnFocus(root: HTMLElement) {
  const onLoss = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget || !(target instanceof HTMLElement) || !target.matches(':disabled')) return;
    const observer = new MutationObserver(() => {
      if (target.matches(':disabled')) return;
      observer.disconnect();
      if (document.activeElement === document.body) target.focus({ preventScroll: true });
    });
    observer.observe(target, { attributeFilter: ['disabled'] });
  };
  root.addEventListener('focusout', onLoss);
  return () => root.removeEventListener('focusout', onLoss);
}
