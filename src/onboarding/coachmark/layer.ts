export type CoachmarkLayer = ReturnType<typeof createLayer>;

/**
 * The element that the lesson is drawn in, always above its target. An open window makes everything
 * outside unreachable, so the layer moves into the window that contains the target. It stays hidden
 * under other windows, and menus that don't belong to the lesson open above it.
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
    // When a window closes, the browser returns the focus to an earlier element, so the card takes it
    // back.
    if (isLeft && element.contains(document.activeElement)) losesKeys = true;
  };

  return {
    element,
    open() {
      document.documentElement.dataset.lessonOpen = '';
      document.addEventListener('beforetoggle', onToggle, { capture: true });
    },
    /** Called in each frame, so that the layer is never visible in the wrong place. */
    keepAbove(target: Element | null) {
      const top = [...document.querySelectorAll('dialog:modal')].at(-1);
      const isCovered = top !== undefined && !top.contains(target);
      element.toggleAttribute('data-covered', isCovered);
      const home = isCovered ? element.parentElement?.closest('dialog:modal') : top;
      moveTo(element, home ?? document.body);

      const next = target?.closest(':popover-open, dialog:modal') ?? null;
      // The popover that was opened last is on top, so the layer is opened again.
      if (next && next !== ground && !isCovered) element.hidePopover();
      if (!element.matches(':popover-open')) element.showPopover();
      ground = next;

      if (losesKeys) element.querySelector<HTMLElement>('[role="dialog"]')?.focus();
      losesKeys = false;
    },
    close() {
      delete document.documentElement.dataset.lessonOpen;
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
  // `moveBefore` keeps transitions and the focus. Inserting the element again would make it flash.
  if (layer.isConnected && 'moveBefore' in home) home.moveBefore(layer, null);
  else home.append(layer);
  if (focused instanceof HTMLElement && focused !== document.activeElement) focused.focus();
  // Some windows are always dark, but the card keeps the application's theme.
  const { canvasTheme } = document.documentElement.dataset;
  if (home !== document.body && canvasTheme) layer.dataset.canvasTheme = canvasTheme;
  else delete layer.dataset.canvasTheme;
}
