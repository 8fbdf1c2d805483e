export const HOLD_REPEAT_DELAY_MS = 400;
export const HOLD_REPEAT_INTERVAL_MS = 80;

/**
 * Runs an action once for a short press, and again and again while the press lasts. A pointer's short
 * press comes as a click, as do those of assistive technology; a key's ends with its release.
 */
export function createHold(act: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let heldKey: string | undefined;
  let hasRepeated = false;
  /** The click that follows a long press means nothing. */
  let isClickSpent = false;

  function begin(key?: string) {
    if (timer) return;
    heldKey = key;
    hasRepeated = false;
    isClickSpent = false;
    timer = setTimeout(repeat, HOLD_REPEAT_DELAY_MS);
  }

  function repeat() {
    hasRepeated = true;
    // Before the action, which may end it.
    timer = setTimeout(repeat, HOLD_REPEAT_INTERVAL_MS);
    act();
  }

  /** Answers whether there was anything to end. */
  function end() {
    if (!timer) return false;
    clearTimeout(timer);
    timer = undefined;
    return true;
  }

  return {
    press: () => begin(),
    release() {
      if (end()) isClickSpent = hasRepeated;
      // Where no click follows, the next one counts.
      setTimeout(() => {
        isClickSpent = false;
      });
    },
    pressKey: begin,
    releaseKey(key: string) {
      if (key === heldKey && end() && !hasRepeated) act();
    },
    /** The window or the button no longer has the pointer or the keys. */
    stop() {
      if (end()) isClickSpent = true;
    },
    click() {
      if (!isClickSpent) act();
    },
  };
}
