import { type RefObject, useLayoutEffect } from 'react';
import {
  type Box,
  boxesMeet,
  type ScreenPoint,
  toScreenBox,
} from '../../document/places/points.ts';
import { onWholePixels, type Size } from '../../document/places/viewport.ts';
import { canvas } from '../../document/store.ts';
import { measureRoom, type Room, watchVisibleArea } from '../surface/surface-element.ts';
import { flightTarget } from './fly-to.ts';

/**
 * A control that belongs to something on the canvas, but keeps its size on the screen and stays in view.
 */
export interface FloatingControl {
  /** The box of what the control belongs to, in canvas units. */
  owner(): Box | undefined;
  /** The control's scale within the canvas at this zoom. */
  scale(zoom: number): number;
  /**
   * The control's place, and its width if it has to be narrower there. All values are in screen pixels.
   * While `isSteady`, the view moves or a person types, and the control shouldn't jump.
   */
  place(
    owner: Box,
    control: Size,
    room: Room,
    zoom: number,
    isSteady: boolean,
  ): ScreenPoint & { width?: number };
}

/**
 * How long a control stays where it is after it was touched, so that a second click still hits and none
 * goes astray. A card that grows for its order has been brought into view by then.
 */
const HOLD_MS = 1000;
/** The view is at rest when it hasn't moved for so long. */
const REST_MS = 200;

/** Moves the control with its owner and with the view, without rendering it again. */
export function useFloatingPlace(element: RefObject<HTMLElement | null>, control: FloatingControl) {
  useLayoutEffect(
    () => (element.current ? keepInPlace(element.current, control) : undefined),
    [element, control],
  );
}

function keepInPlace(element: HTMLElement, { owner, scale, place }: FloatingControl) {
  let size: Size;
  let room: Room;
  let settledAt: Box | undefined;
  /** Where the control lies on the screen, how large it is drawn, and where its owner begins. */
  let lies = { x: 0, y: 0, width: undefined as number | undefined, drawn: 1, ownerLeft: 0 };
  let next: ReturnType<typeof setTimeout> | undefined;

  function measure() {
    size = { width: element.offsetWidth, height: element.offsetHeight };
    room = measureRoom();
  }

  function settle({ isSteady = false, glides = false } = {}) {
    clearTimeout(next);
    // During a flight the control lies where it will be seen at its end, and flies along.
    const viewport = onWholePixels(flightTarget());
    const box = owner();
    settledAt = box;
    if (!box) return;
    const onScreen = toScreenBox(box, viewport);
    const grown = scale(viewport.zoom);
    const drawn = grown * viewport.zoom;
    const { y, width, ...at } = place(
      onScreen,
      { width: size.width * drawn, height: size.height * drawn },
      room,
      viewport.zoom,
      isSteady,
    );
    // Where its owner has only grown, a button that is pressed again stays under the pointer until that leaves.
    const isLevel = y === lies.y && width === lies.width && onScreen.left === lies.ownerLeft;
    const x = use.isRestedOn() && isLevel ? lies.x : at.x;
    lies = { x, y, width, drawn, ownerLeft: onScreen.left };
    const [dx, dy] = [(x - onScreen.left) / viewport.zoom, (y - onScreen.top) / viewport.zoom];
    element.style.transition = glides ? 'transform var(--calm) var(--ease)' : '';
    element.style.transform = `translate(${dx}px, ${dy}px) scale(${grown})`;
    element.style.width = width === undefined ? '' : `${width / drawn}px`;
  }

  /** Whether the control covers what it belongs to, or leaves the window. */
  function isInTheWay(box: Box) {
    const { x, y, drawn } = lies;
    const right = x + size.width * drawn;
    const bottom = y + size.height * drawn;
    const onScreen = toScreenBox(box, onWholePixels(flightTarget()));
    return bottom > room.surface.bottom || boxesMeet({ left: x, top: y, right, bottom }, onScreen);
  }

  /** Places the control again, as soon as nobody is about to press something in it. */
  function follow() {
    const box = owner();
    const isInPlace = box?.left === settledAt?.left && box?.top === settledAt?.top;
    const wait = use.remainingMs();
    if (!isInPlace) settle();
    else if (use.isChoosing()) return;
    // Whoever waits for a result with the pointer on a button presses it again without looking.
    else if (box && use.isRestedOn() && !isInTheWay(box)) return;
    else if (wait <= 0) settle({ isSteady: use.isWriting(), glides: true });
    else {
      clearTimeout(next);
      next = setTimeout(follow, wait);
    }
  }

  const use = watchUse(element, follow);
  measure();
  settle();
  const observer = new ResizeObserver(() => {
    measure();
    follow();
  });
  observer.observe(element);
  const stopWatching = watchVisibleArea(() => {
    measure();
    settle({ glides: true });
  });
  const unsubscribe = canvas.subscribe(({ viewport, nodes }, before) => {
    if (viewport !== before.viewport) {
      settle({ isSteady: true });
      next = setTimeout(follow, REST_MS);
    } else if (nodes !== before.nodes) follow();
  });
  return () => {
    clearTimeout(next);
    use.stop();
    observer.disconnect();
    stopWatching();
    unsubscribe();
  };
}

/** Its menus belong to a control, and move with it. */
const OPEN_MENU = ':popover-open:not([role="tooltip"])';

/** Watches how a person uses a control, which must not move away from under the pointer. */
function watchUse(element: HTMLElement, onEnd: () => void) {
  let isPressed = false;
  let isOver = false;
  let isWriting = false;
  let heldUntil = 0;
  const listening = new AbortController();
  const { signal } = listening;
  const onTouch = ({ type, buttons }: PointerEvent) => {
    isPressed = type !== 'pointerup' && buttons > 0;
    isOver = true;
    isWriting = false;
    heldUntil = performance.now() + HOLD_MS;
  };
  for (const type of ['pointermove', 'pointerdown', 'pointerup'] as const)
    element.addEventListener(type, onTouch, { signal });
  const leave = () => {
    isPressed = false;
    isOver = false;
    heldUntil = 0;
    onEnd();
  };
  element.addEventListener('pointerleave', leave, { signal });
  // This event doesn't bubble.
  element.addEventListener('toggle', onEnd, { signal, capture: true });
  // While a person types in the control, it may grow at once: nothing in it is being clicked.
  const onWrite = () => {
    isWriting = true;
    heldUntil = 0;
  };
  element.addEventListener('input', onWrite, { signal });
  return {
    isWriting: () => isWriting,
    /** Whether a menu is open, until the next letter. Between two menus, the pointer is outside the control. */
    isChoosing: () => !isWriting && element.querySelector(OPEN_MENU) !== null,
    /** Whether the pointer was moved there last and has stayed. */
    isRestedOn: () => isOver && !isWriting,
    /** How long the control has to stay where it is. */
    remainingMs: () => (isPressed ? HOLD_MS : heldUntil - performance.now()),
    stop: () => listening.abort(),
  };
}
