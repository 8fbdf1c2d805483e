/** Within this much of the end one counts as being there. */
const NEAR_PX = 24;
const LEAST_PEEK_PX = 88;

/**
 * Scrolls a conversation as people read it. Who is at the end stays there while it grows; who has
 * scrolled up is left in peace. What the person says comes near the top, with room below it for the
 * answer, so that nothing moves while that fills.
 */
export function followEnd(
  viewport: HTMLElement,
  column: HTMLElement,
  onAtEnd: (isAtEnd: boolean) => void,
) {
  let isAtEnd = true;
  let anchor: Element | undefined;
  let room = 0;
  let peek = 0;
  let lastTop = 0;
  let lastHeight = 0;
  let lastWindowHeight = 0;
  let isHeld = false;

  const distance = () => viewport.scrollHeight - viewport.scrollTop - viewport.clientHeight;
  const tell = (now: boolean) => {
    if (now !== isAtEnd) onAtEnd(now);
    isAtEnd = now;
  };
  const scrollTo = (top: number) => {
    viewport.scrollTop = top;
    lastTop = viewport.scrollTop;
  };
  const toEnd = () => {
    scrollTo(viewport.scrollHeight);
    tell(true);
  };

  function settle() {
    const { clientHeight: height } = viewport;
    const latest = findLatestAnchor(column);
    const isNew = latest !== anchor;
    anchor = latest;
    // It keeps its place when a question or more words below take some of the height.
    if (isNew) peek = Math.max(LEAST_PEEK_PX, Math.round(height * 0.3));
    const start = latest?.getBoundingClientRect().top ?? 0;
    const { bottom, height: length } = column.getBoundingClientRect();
    const belowAnchor = bottom - room - start;
    const forAnswer = latest ? height - peek - belowAnchor : 0;
    // What goes away below leaves its room to what comes next: the words above it don't move.
    const wasFilled = lastTop + height - (length - room);
    // A larger window shows more of what was said instead.
    const isSameWindow = window.innerHeight === lastWindowHeight;
    lastWindowHeight = window.innerHeight;
    const freed = isSameWindow ? Math.max(0, height - lastHeight) : 0;
    const most = isHeld ? height : room + freed;
    const needed = Math.max(0, forAnswer, isNew || !latest ? 0 : Math.min(wasFilled, most));
    lastHeight = height;
    if (needed !== room) {
      room = needed;
      column.style.paddingBottom = `${room}px`;
    }
    if (isNew && latest) {
      scrollTo(viewport.scrollTop + start - viewport.getBoundingClientRect().top - peek);
      tell(distance() <= NEAR_PX);
    } else if (isHeld) {
      scrollTo(lastTop);
      tell(distance() <= NEAR_PX);
    } else if (isAtEnd) {
      toEnd();
    }
  }

  /** What the person unfolds or folds stays under their hand, also at the end. */
  const hold = ({ target }: Event) => {
    if (!(target as Element).closest('[aria-expanded]')) return;
    isHeld = true;
    // Sizes are told after the next frame's scripts and before its end.
    requestAnimationFrame(() =>
      setTimeout(() => {
        isHeld = false;
      }),
    );
  };

  const onScroll = () => {
    const { scrollTop } = viewport;
    const rest = distance();
    // Only who goes up leaves the end: it may have moved on since it was scrolled to.
    if (rest <= NEAR_PX) tell(true);
    else if (scrollTop < lastTop) tell(false);
    // Where something has gone away below, the browser goes up to the new end, and not the person.
    const isPushed = scrollTop < lastTop && rest < 1;
    if (!isPushed) lastTop = scrollTop;
  };
  const growth = new ResizeObserver(settle);
  growth.observe(viewport);
  for (const item of column.children) growth.observe(item);
  // What is added is measured as well: not now, while what was never drawn has only a supposed height.
  const additions = new MutationObserver((changes) => {
    for (const { addedNodes } of changes) {
      for (const node of addedNodes) if (node instanceof Element) growth.observe(node);
    }
  });
  additions.observe(column, { childList: true });
  viewport.addEventListener('scroll', onScroll, { passive: true });
  column.addEventListener('click', hold, { capture: true });
  settle();
  return {
    toEnd,
    stop() {
      growth.disconnect();
      additions.disconnect();
      viewport.removeEventListener('scroll', onScroll);
      column.removeEventListener('click', hold, { capture: true });
    },
  };
}

/** Without a search through all that was ever said. */
function findLatestAnchor(column: Element) {
  let item = column.lastElementChild;
  while (item && !item.hasAttribute('data-scroll-anchor')) item = item.previousElementSibling;
  return item ?? undefined;
}
