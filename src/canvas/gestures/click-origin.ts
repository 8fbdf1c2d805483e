/** The most time and distance between the two presses of a double click. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_DISTANCE = 5;

let first: PointerEvent | undefined;
let origin: EventTarget | null = null;
/** The button of a card or the thing over the canvas that was pressed first. It may be gone at the second press. */
let control: Element | null = null;

/**
 * The target of a double click's first press. A control may move away between the presses, as the panel
 * of a card does; the second press then still belongs to that control and not to what lies behind it.
 */
export const doubleClickOrigin = () => origin;

const isOnCanvas = (target: Element) => target.closest('#canvas-background') !== null;

export function trackDoubleClickOrigin() {
  const onPress = (event: PointerEvent) => {
    const target = event.target as Element;
    const isSecond =
      first !== undefined &&
      event.timeStamp - first.timeStamp < DOUBLE_CLICK_MS &&
      Math.hypot(event.clientX - first.clientX, event.clientY - first.clientY) <
        DOUBLE_CLICK_DISTANCE;
    first = isSecond ? undefined : event;
    if (!isSecond) {
      origin = target;
      control = isOnCanvas(target) ? target.closest('button') : target;
    } else if (control && !control.contains(target) && isOnCanvas(target)) {
      // What was pressed first has gone, and what lies behind it isn't meant.
      event.stopPropagation();
    }
  };
  const onMouse = (event: MouseEvent) => {
    // The first press may have put the focus elsewhere, such as into the prompt of a new node.
    const isStray = !document.activeElement?.contains(event.target as Node);
    if (event.detail === 2 && isStray) event.preventDefault();
  };
  window.addEventListener('pointerdown', onPress, { capture: true });
  window.addEventListener('mousedown', onMouse, { capture: true });
  return () => {
    window.removeEventListener('pointerdown', onPress, { capture: true });
    window.removeEventListener('mousedown', onMouse, { capture: true });
  };
}
