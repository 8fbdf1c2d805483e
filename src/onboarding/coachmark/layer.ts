export type CoachmarkLayer = ReturnType<typeof createLayer>;

/**
 * What the lesson is drawn in, above whatever its target lies in. Windows make everything outside them
 * unreachable, so it goes into the one that holds the target. Under any other window it waits, and menus
 * that the lesson is not about open above it: nobody chooses a model in the dark.
 */
export function createLayer(className = '') {
  const element = document.createElement('div');
  element.className = className;
  element.popover = 'manual';
  element.dataset.testid = 'onboarding-layer';
  element.dataset.bystander = '';

  let ground: Element | null = null;
  let losesKeys = false;
  const onToggle = ({ target, newState }: ToggleEvent) => {
    if (target === ground) ground = null;
    const isLeft = newState === 'closed' && target !== element && isInside(target, element);
    // A window that closes gives the keys to what had them before it, not to the card.
    if (isLeft && element.contains(document.activeElement)) losesKeys = true;
  };

  return {
    element,
    open() {
      document.addEventListener('beforetoggle', onToggle, { capture: true });
    },
    /** Asked in each frame: nobody ever sees the layer in the wrong place. */
    keepAbove(target: Element | null) {
      const top = [...document.querySelectorAll('dialog:modal')].at(-1);
      const isCovered = top !== undefined && !top.contains(target);
      element.toggleAttribute('data-covered', isCovered);
      const home = isCovered ? element.parentElement?.closest('dialog:modal') : top;
      moveTo(element, home ?? document.body);

      const next = target?.closest(':popover-open, dialog:modal') ?? null;
      // What is shown last is on top.
      if (next && next !== ground && !isCovered) element.hidePopover();
      if (!element.matches(':popover-open')) element.showPopover();
      ground = next;

      if (losesKeys) element.querySelector<HTMLElement>('[role="dialog"]')?.focus();
      losesKeys = false;
    },
    close() {
      document.removeEventListener('beforetoggle', onToggle, { capture: true });
      element.hidePopover();
      ground = null;
    },
  };
}

const isInside = (outer: EventTarget | null, inner: Node) =>
  outer instanceof Node && outer.contains(inner);

function moveTo(layer: HTMLElement, home: Element) {
  if (layer.parentElement === home) return;
  const focused = layer.contains(document.activeElement) ? document.activeElement : null;
  // Moved, it keeps its transitions and the focus; put in anew, it would flash.
  if (layer.isConnected && 'moveBefore' in home) home.moveBefore(layer, null);
  else home.append(layer);
  if (focused instanceof HTMLElement && focused !== document.activeElement) focused.focus();
  // Some windows are dark in either theme. The card stays as it is.
  const { canvasTheme } = document.documentElement.dataset;
  if (home !== document.body && canvasTheme) layer.dataset.canvasTheme = canvasTheme;
  else delete layer.dataset.canvasTheme;
}
