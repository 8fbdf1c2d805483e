const FOCUSABLE = 'a[href], button, input, select, textarea, video[controls], [tabindex]';

export const isTabStop = (element: HTMLElement) =>
  element.tabIndex >= 0 &&
  !element.matches(':disabled, [inert] *') &&
  element.checkVisibility({ visibilityProperty: true });

/** What the Tab key would go to inside the element, in its order. */
export const tabStopsIn = (element: Element) =>
  [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(isTabStop);
