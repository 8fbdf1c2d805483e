export const HOLD_REPEAT_DELAY_MS = 400;
export const HOLD_REPEAT_INTERVAL_MS = 80;

/**
 * Runs an action once for a short press, and repeatedly while the button is held. A short press by
 * pointer or assistive technology arrives as a click, one by keyboard as the key's release.
 */
export function createHoldRepeat(act: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let heldKey: string | undefined;
  let hasRepeated = false;
  /** Set after a long press, whose click must not run the action again. */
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
    // The timer is set before the action, which may cancel it.
    timer = setTimeout(repeat, HOLD_REPEAT_INTERVAL_MS);
    act();
  }

  /** Stops repeating. Answers whether the button was held. */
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
      // Some presses end without a click. Then the next click counts again.
      setTimeout(() => {
        isClickSpent = false;
      });
    },
    pressKey: begin,
    releaseKey(key: string) {
      if (key === heldKey && end() && !hasRepeated) act();
    },
    /** Called when the button or the window has lost the pointer or the focus. */
    stop() {
      if (end()) isClickSpent = true;
    },
    click() {
      if (!isClickSpent) act();
    },
  };
}
