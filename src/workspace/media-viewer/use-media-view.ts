import {
  type PointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import {
  keepInside,
  type Point,
  pinchOf,
  pinchView,
  type View,
  WHOLE,
  zoomAbout,
  zoomByWheel,
} from './view.ts';

const LINE = 16;

/** Zooms and moves a picture by wheel, fingers and drag. Each new picture starts unzoomed. */
export function useMediaView(viewer: RefObject<HTMLElement | null>, url: string) {
  const media = useRef<HTMLElement>(null);
  const [view, setFreeView] = useState(WHOLE);
  const [isDragging, setDragging] = useState(false);
  const latest = useRef(view);
  latest.current = view;
  const pointers = useRef(new Map<number, Point>());
  const start = useRef<{ view: View; points: readonly Point[] }>(undefined);
  /** Set after a pinch, whose click must not close the viewer. */
  const hasPinched = useRef(false);

  const setView = useCallback(
    (next: View) => {
      const { offsetWidth = 0, offsetHeight = 0 } = media.current ?? {};
      const { clientWidth = 0, clientHeight = 0 } = viewer.current ?? {};
      const sizes = [
        { width: offsetWidth, height: offsetHeight },
        { width: clientWidth, height: clientHeight },
      ] as const;
      latest.current = keepInside(next, ...sizes);
      setFreeView(latest.current);
    },
    [viewer],
  );
  const settle = useCallback(() => setView(latest.current), [setView]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: for each picture anew
  useLayoutEffect(() => {
    pointers.current.clear();
    start.current = undefined;
    setDragging(false);
    setView(WHOLE);
  }, [url, setView]);

  useEffect(() => {
    window.addEventListener('resize', settle);
    return () => window.removeEventListener('resize', settle);
  }, [settle]);

  useLayoutEffect(() => {
    const element = viewer.current;
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      event.stopPropagation();
      const { deltaX, deltaY, deltaMode } = event;
      const unit = [1, LINE, element?.clientHeight ?? 0][deltaMode] ?? 1;
      const now = latest.current;
      if (event.ctrlKey || event.metaKey) {
        setView(zoomAbout(now, zoomByWheel(now.zoom, deltaY * unit), fromMiddle(event)));
      } else setView({ ...now, x: now.x - deltaX, y: now.y - deltaY });
    };
    // React's own wheel listener can't prevent the browser from zooming the page.
    element?.addEventListener('wheel', onWheel, { passive: false });
    return () => element?.removeEventListener('wheel', onWheel);
  }, [viewer, setView]);

  const begin = () => {
    const points = [...pointers.current.values()];
    start.current = { view: latest.current, points };
    if (points.length > 1) hasPinched.current = true;
    setDragging(points.length === 1 && latest.current.zoom > 1);
  };

  return {
    media,
    view,
    isDragging,
    setView,
    settle,
    zoomTo: (zoom: number) => setView(zoomAbout(latest.current, zoom)),
    reset: () => setView(WHOLE),
    /** Whether a click was one on the background, and not the end of a pinch or a drag. */
    isClick() {
      const wasPinch = hasPinched.current;
      hasPinched.current = false;
      return !wasPinch && !isDragging;
    },
    handlers: {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const isUnused = event.pointerType === 'mouse' && latest.current.zoom === 1;
        // Without zoom, a mouse press is left to the clip's own controls.
        if (event.button !== 0 || isUnused) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        pointers.current.set(event.pointerId, fromMiddle(event));
        begin();
      },
      onPointerMove(event: PointerEvent) {
        if (!start.current || !pointers.current.has(event.pointerId)) return;
        pointers.current.set(event.pointerId, fromMiddle(event));
        const { view: from, points } = start.current;
        const now = [...pointers.current.values()];
        const [before, pinch] = [pinchOf(points), pinchOf(now)];
        if (before && pinch) return setView(pinchView(from, before, pinch));
        const [a, b] = [points[0], now[0]];
        if (a && b && from.zoom > 1) {
          setView({ ...from, x: from.x + b.x - a.x, y: from.y + b.y - a.y });
        }
      },
      onPointerUp: release,
      onPointerCancel: release,
    },
  };

  function release({ pointerId }: PointerEvent) {
    pointers.current.delete(pointerId);
    begin();
  }
}

/** The point measured from the middle of the viewer, which fills the window. */
const fromMiddle = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => ({
  x: clientX - window.innerWidth / 2,
  y: clientY - window.innerHeight / 2,
});
