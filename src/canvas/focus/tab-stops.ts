const FOCUSABLE = 'a[href], button, input, select, textarea, video[controls], [tabindex]';

export const isTabStop = (element: HTMLElement) =>
  element.tabIndex >= 0 &&
  !element.matches(':disabled, [inert] *') &&
  element.checkVisibility({ visibilityProperty: true });

/** The elements inside that the Tab key goes to, in order. */
export const tabStopsIn = (element: Element) =>
  [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(isTabStop);
