/** Within this distance from the end, in pixels, the list counts as scrolled to its end. */
const NEAR_PX = 24;
const LEAST_PEEK_PX = 88;
/** A lower list has no room for an answer below a message near its top, so it always shows its end. */
const LEAST_HEIGHT_PX = 240;

/**
 * Scrolls a conversation. At the end it follows new content; after scrolling up it stays where it is. A
 * new message of the person moves near the top, with room for the answer below it, so that nothing moves
 * while the answer is written.
 */
export function keepScrolledToEnd(
  viewport: HTMLElement,
  column: HTMLElement,
  onAtEnd: (isAtEnd: boolean) => void,
) {
  let isAtEnd = true;
  /** The last message of the person, and its distance from the top of the list when it was new. */
  let anchor: Element | undefined;
  let peek = 0;
  /** The free space below the conversation. */
  let room = 0;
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

  function settle() {
    const latest = findLatestAnchor(column);
    const isNew = latest !== anchor;
    anchor = latest;
    // The distance is set once, so that the message stays in place when the list gets lower.
    if (isNew) peek = Math.max(LEAST_PEEK_PX, Math.round(viewport.clientHeight * 0.3));
    const needed = measureRoom(isNew);
    if (needed !== room) column.style.paddingBottom = `${needed}px`;
    room = needed;
    if (isHeld && !isNew) scrollTo(lastTop);
    else if (isAtEnd || isNew) scrollTo(viewport.scrollHeight);
    // A list that gets shorter while it shows its start reports no scrolling.
    tell(distance() <= NEAR_PX);
  }

  /** How much has to be free below: for the answer, and so that the text above stays where it is. */
  function measureRoom(isNew: boolean) {
    const { clientHeight: height } = viewport;
    // A larger window shows more of the older messages instead.
    const isSameWindow = window.innerHeight === lastWindowHeight;
    const freed = isSameWindow ? Math.max(0, height - lastHeight) : 0;
    lastWindowHeight = window.innerHeight;
    lastHeight = height;
    if (!anchor || height < LEAST_HEIGHT_PX) return 0;
    const { bottom, height: length } = column.getBoundingClientRect();
    const belowAnchor = bottom - room - anchor.getBoundingClientRect().top;
    const forAnswer = Math.max(0, height - peek - belowAnchor);
    if (isNew) return forAnswer;
    // What is removed below leaves its room free.
    const wasFilled = lastTop + height - (length - room);
    return Math.max(forAnswer, Math.min(wasFilled, isHeld ? height : room + freed));
  }

  /**
   * What the person folds, unfolds or begins to edit stays under the pointer, also at the end of the list.
   */
  const hold = ({ target }: Event) => {
    if (!(target as Element).closest('button')) return;
    isHeld = true;
    // The observer reports new sizes after the scripts of the next frame.
    requestAnimationFrame(() =>
      setTimeout(() => {
        isHeld = false;
      }),
    );
  };

  const onScroll = () => {
    const { scrollTop } = viewport;
    const rest = distance();
    // Only scrolling up leaves the end: the end itself may have moved on since the last scroll.
    if (rest <= NEAR_PX) tell(true);
    else if (scrollTop < lastTop) tell(false);
    // When content below is removed, the browser scrolls up by itself.
    const isPushed = scrollTop < lastTop && rest < 1;
    if (!isPushed) lastTop = scrollTop;
  };
  const growth = new ResizeObserver(settle);
  growth.observe(viewport);
  for (const item of column.children) growth.observe(item);
  // New elements are observed too. They are measured later, since elements that were never drawn have
  // only an estimated height.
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
    toEnd() {
      scrollTo(viewport.scrollHeight);
      tell(true);
    },
    stop() {
      growth.disconnect();
      additions.disconnect();
      viewport.removeEventListener('scroll', onScroll);
      column.removeEventListener('click', hold, { capture: true });
    },
  };
}

/** The last message of the person. The search starts at the end, since a conversation may be long. */
function findLatestAnchor(column: Element) {
  let item = column.lastElementChild;
  while (item && !item.hasAttribute('data-scroll-anchor')) item = item.previousElementSibling;
  return item ?? undefined;
}
