/*
 * Turns wheel, mouse, touch and arrow-key input into pan and zoom calls on the view. Touch goes
 * through capture handlers, so a second finger can take the gesture away from the tool below
 * before that tool sees it, whereas mouse drags use the bubbling handlers. A pinch or drag
 * remembers the state at its start and computes every later position from that. The view is told
 * "direct" when such a gesture begins and "still" when it ends.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
} from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { ARROWS } from '../../ui/arrow-keys.ts';
import { useEditor } from '../editor-context.tsx';
import type { Point } from '../view-layout.ts';
import type { EditorView } from '../view-state.ts';

/**
 * One wheel event changes the zoom by at most a factor of exp(0.01 * 12), about 1.13, so 100 %
 * becomes at most about 113 %.
 */
const WHEEL_ZOOM_RATE = 0.01;
const WHEEL_DELTA_LIMIT = 12;
const WHEEL_ACTIVITY_MS = 140;
const LINE = 16;
const ARROW_PAN_STEP_PX = 10;

/** Moves and zooms the picture by wheel, mouse, fingers and arrow keys. */
export function useViewGestures(viewport: RefObject<HTMLElement | null>) {
  const { session, view } = useEditor();

  /** The pointer's place, measured from the middle of the window. */
  const placeOf = useRef(({ clientX, clientY }: { clientX: number; clientY: number }): Point => {
    const box = viewport.current?.getBoundingClientRect() ?? new DOMRect();
    return { x: clientX - box.x - box.width / 2, y: clientY - box.y - box.height / 2 };
  }).current;

  // React's own wheel listener can't prevent the page from scrolling.
  useEffect(() => {
    const element = viewport.current as HTMLElement;
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      view.move('direct', WHEEL_ACTIVITY_MS);
      const { pan, zoomPercent } = view.getState();
      // Browsers report a pinch on a trackpad as a wheel event with ctrlKey set, so it zooms as
      // well.
      if (!event.ctrlKey && !event.metaKey) {
        return view.setPan({ x: pan.x - event.deltaX, y: pan.y - event.deltaY });
      }
      // The delta may be given in pixels, lines or pages, in the order of this list.
      const unit = [1, LINE, Math.max(1, element.clientHeight)][event.deltaMode] ?? 1;
      const delta = clamp(event.deltaY * unit, -WHEEL_DELTA_LIMIT, WHEEL_DELTA_LIMIT);
      view.setZoom(zoomPercent * Math.exp(-WHEEL_ZOOM_RATE * delta), placeOf(event));
    };
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => element.removeEventListener('wheel', onWheel);
  }, [view, viewport, placeOf]);

  // The fingers, the pinch and the drag live in this closure. Building it anew at each render
  // would forget a gesture under way.
  return useMemo(() => {
    const isLocked = () => session.store.getState().activeTool === 'outpaint';
    const fingers = new Map<number, Point>();
    let pinch: { from: Span; view: EditorView } | undefined;
    /** Set until all fingers are lifted. Meanwhile the tools get no touch events. */
    let isPinching = false;
    let drag: { pointerId: number; from: Point; pan: Point } | undefined;

    const isFinger = ({ pointerType }: PointerEvent) => pointerType === 'touch' && !isLocked();
    const keep = (event: PointerEvent) => {
      event.stopPropagation();
      event.preventDefault();
    };

    function pinchTo([a, b]: readonly Point[]) {
      if (!pinch || !a || !b) return;
      const { from } = pinch;
      const to = spanOf([a, b]);
      // Fingers that move from 100 to 150 pixels apart turn 80 % into 120 %. Starting from the
      // first view each time keeps rounding errors from adding up.
      const zoom = (pinch.view.zoomPercent * to.distance) / from.distance;
      view.enlarge(pinch.view, zoom, from.middle, to.middle);
    }

    function liftFinger(event: PointerEvent) {
      // Lifting a third finger doesn't end the pinch of the first two.
      const isOfPinch = [...fingers.keys()].indexOf(event.pointerId) < 2;
      if (!fingers.delete(event.pointerId)) return;
      if (!isPinching) return;
      keep(event);
      // The fingers that remain move nothing, but their events are still kept from the tools until
      // the last one is lifted.
      if (isOfPinch) pinch = undefined;
      if (fingers.size > 0) return;
      isPinching = false;
      view.move('still');
    }

    function endDrag({ pointerId }: PointerEvent) {
      // Releasing the pointer also reports a lost capture. By then the drag is gone, so that
      // second call ends here.
      if (drag?.pointerId !== pointerId) return;
      drag = undefined;
      view.move('still');
    }

    return {
      onPointerDownCapture(event: PointerEvent<HTMLElement>) {
        if (!isFinger(event)) return;
        fingers.set(event.pointerId, placeOf(event));
        // A single finger is only remembered, and its event goes on to the tools.
        if (fingers.size < 2) return;
        keep(event);
        event.currentTarget.setPointerCapture(event.pointerId);
        if (isPinching) return;
        isPinching = true;
        // The first finger may already have begun a stroke or a drag in a tool.
        session.cancelActiveGestures();
        // The first finger wasn't captured when it came down, so it is captured now.
        for (const id of fingers.keys()) event.currentTarget.setPointerCapture(id);
        const from = spanOf([...fingers.values()] as [Point, Point]);
        pinch = { from, view: view.getState() };
        view.move('direct');
      },

      onPointerMoveCapture(event: PointerEvent) {
        if (!fingers.has(event.pointerId)) return;
        fingers.set(event.pointerId, placeOf(event));
        if (!isPinching) return;
        keep(event);
        pinchTo([...fingers.values()]);
      },

      onPointerUpCapture: liftFinger,
      onPointerCancelCapture: liftFinger,

      onPointerDown(event: PointerEvent<HTMLElement>) {
        const isDrawing = session.store.getState().activeTool === 'doodle';
        // The right button pans with the doodle tool too, where the left one draws.
        const isMeant = event.button === 2 || (event.button === 0 && !isDrawing);
        if (event.pointerType !== 'mouse' || !isMeant || isLocked()) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        drag = { pointerId: event.pointerId, from: placeOf(event), pan: view.getState().pan };
        view.move('direct');
      },

      onPointerMove(event: PointerEvent) {
        if (drag?.pointerId !== event.pointerId) return;
        const { x, y } = placeOf(event);
        // A drag from x = 50 to x = 80 with a starting pan of 10 gives 40.
        view.setPan({ x: drag.pan.x + x - drag.from.x, y: drag.pan.y + y - drag.from.y });
      },

      onPointerUp: endDrag,
      onPointerCancel: endDrag,
      onLostPointerCapture: endDrag,
      onDoubleClick: () => view.resetView(),
      onContextMenu: (event: { preventDefault(): void }) => event.preventDefault(),

      onKeyDown(event: KeyboardEvent) {
        const arrow = ARROWS[event.key];
        // A control inside the viewport that has used the arrow key itself keeps the picture from
        // moving too.
        if (!arrow || event.defaultPrevented || isLocked()) return;
        event.preventDefault();
        const step = event.shiftKey ? 4 * ARROW_PAN_STEP_PX : ARROW_PAN_STEP_PX;
        const { pan } = view.getState();
        view.markViewTransition();
        view.setPan({ x: pan.x + arrow.x * step, y: pan.y + arrow.y * step });
      },
    };
  }, [session, view, placeOf]);
}

type Span = ReturnType<typeof spanOf>;

/**
 * The distance is at least 1, because a pinch divides by the one it started with.
 */
function spanOf([a, b]: readonly [Point, Point]) {
  return {
    middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
    distance: Math.max(1, Math.hypot(b.x - a.x, b.y - a.y)),
  };
}
