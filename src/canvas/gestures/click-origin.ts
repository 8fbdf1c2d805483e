/** Two presses that are closer than this are a double click. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_DISTANCE = 5;

let first: PointerEvent | undefined;
let origin: EventTarget | null = null;

/**
 * What the first of two quick presses was on. A control may move away under the pointer, such as the
 * panel of a card that changes its shape: the second press is still one on that control.
 */
export const clickOrigin = () => origin;

export function followClickOrigin() {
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
