/** The most time and distance between the two presses of a double click. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_DISTANCE = 5;

let first: PointerEvent | undefined;
let origin: EventTarget | null = null;

/**
 * The target of a double click's first press. A control may move away between the presses, as the panel
 * of a card does; the second press then still belongs to that control and not to what lies behind it.
 */
export const doubleClickOrigin = () => origin;

export function trackDoubleClickOrigin() {
  const onPress = (event: PointerEvent) => {
    const isSecond =
      first !== undefined &&
      event.timeStamp - first.timeStamp < DOUBLE_CLICK_MS &&
      Math.hypot(event.clientX - first.clientX, event.clientY - first.clientY) <
        DOUBLE_CLICK_DISTANCE;
    first = isSecond ? undefined : event;
    if (!isSecond) origin = event.target;
  };
  window.addEventListener('pointerdown', onPress, { capture: true });
  return () => window.removeEventListener('pointerdown', onPress, { capture: true });
}
