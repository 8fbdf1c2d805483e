/*
 * Renders the canvas element and connects it to the gestures, keys, clipboard and drops that work
 * on it. One effect starts the listeners after the element is mounted and stops them when it goes.
 * Presses go through pressCanvas, which chooses between panning and drawing a selection rectangle.
 * The running gestures come back through the gesture store as flags, which the element carries as
 * data attributes.
 */
import { type PointerEvent, useEffect, useRef } from 'react';
import { canvas } from '../../document/store.ts';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import { listenForShortcuts } from '../actions/shortcuts.ts';
import { BlueprintGhost } from '../blueprints/BlueprintGhost.tsx';
import { soundNodes } from '../canvas-sounds.ts';
import { listenForClipboard } from '../clipboard/system-clipboard.ts';
import { ConnectionEdges } from '../edges/ConnectionEdges.tsx';
import { clickOrigin, followClickOrigin } from '../gestures/click-origin.ts';
import { followAtEdges } from '../gestures/edge-auto-pan.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { followLongPress } from '../gestures/long-press.ts';
import { startPanning } from '../gestures/pan-canvas.ts';
import { attachCanvasPinchZoom } from '../gestures/pinch.ts';
import { framePickedNodes } from '../gestures/press-node.ts';
import { startSelecting } from '../gestures/select-box.ts';
import { viewOnDoubleClick } from '../gestures/view-on-double-click.ts';
import { handleWheel } from '../gestures/wheel.ts';
import { handleCanvasKey } from '../keyboard/canvas-keys.ts';
import { keepFocus } from '../keyboard/card-focus.ts';
import { handleContextMenu, handleDoubleClick, openCanvasMenu } from '../menus/open-menu.ts';
import { isTouchPanning } from '../touch-mode.ts';
import { ComingMedia } from '../uploads/ComingMedia.tsx';
import { keepComingWithProjects } from '../uploads/coming-media.ts';
import { takeDrops } from '../uploads/take-drops.ts';
import { DotGrid } from './DotGrid.tsx';
import { SelectionRectangle } from './SelectionRectangle.tsx';
import styles from './surface.module.css';
import { setSurfaceElement } from './surface-element.ts';
import { WorldLayer } from './WorldLayer.tsx';

/** The unbounded canvas: grid, nodes and whatever the pointer does to them. */
export function CanvasSurface() {
  const surface = useRef<HTMLDivElement>(null);
  // These three read plain booleans, so the surface renders again when a gesture starts or ends,
  // not with each step of it.
  const isPanning = useGestures((gestures) => gestures.isPanning);
  const isMovingNodes = useGestures((gestures) => gestures.isMovingNodes);
  const isConnecting = useGestures((gestures) => gestures.connection !== undefined);

  useEffect(() => {
    const element = surface.current as HTMLElement;
    // Registered before the listeners below start, and taken back first when the surface goes.
    setSurfaceElement(element);
    // React's own wheel listener is passive: the page would zoom along with the canvas.
    element.addEventListener('wheel', handleWheel, { passive: false });
    // These calls return the function that undoes them. A listener added to this list is therefore
    // also stopped on unmount.
    const stops = [
      attachCanvasPinchZoom(element),
      followAtEdges(),
      followClickOrigin(),
      framePickedNodes(),
      followLongPress(element),
      viewOnDoubleClick(element),
      listenForShortcuts(),
      listenForClipboard(element),
      soundNodes(),
      keepFocus(element),
      takeDrops(element),
      keepComingWithProjects(),
    ];
    // The wheel listener isn't in the list, so it has to be removed by itself, with the same
    // function that was added.
    return () => {
      setSurfaceElement(null);
      element.removeEventListener('wheel', handleWheel);
      for (const stop of stops) stop();
    };
  }, []);

  return (
    <div
      ref={surface}
      role="application"
      aria-label="Canvas"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes the keys of everything on it.
      tabIndex={0}
      id="canvas-background"
      data-testid="canvas-background"
      className={styles.surface}
      data-canvas-panning={isPanning || undefined}
      data-canvas-node-dragging={isMovingNodes || undefined}
      data-canvas-connecting={isConnecting || undefined}
      onPointerDown={pressCanvas}
      onDoubleClick={handleDoubleClick}
      onContextMenu={handleContextMenu}
      onKeyDown={handleCanvasKey}
    >
      <DotGrid />
      <div className={styles.sheen} />
      <WorldLayer>
        <ConnectionEdges />
        <ComingMedia />
        <BlueprintGhost />
      </WorldLayer>
      <SelectionRectangle />
    </div>
  );
}

/**
 * Starts the gesture for a press on the empty canvas. For buttons other than the middle one, both
 * the target and the origin of the click must be the surface itself, so presses that bubble up
 * from something on it are ignored.
 */
function pressCanvas({ target, currentTarget, nativeEvent }: PointerEvent) {
  // The middle button pans wherever it is pressed, but for a text that somebody is writing.
  const isMeant =
    nativeEvent.button === 1
      ? !isTextEntryTarget(target) || !document.activeElement?.contains(target as Node)
      : target === currentTarget && clickOrigin() === currentTarget;
  if (!isMeant) return;
  // Pressing the empty canvas ends the selection of a connection, whichever gesture follows.
  canvas.selectConnection(undefined);
  if (nativeEvent.button !== 0) {
    // The right button pans too, and it alone passes on the function that opens the canvas menu.
    // The selected nodes are left as they are here.
    startPanning(nativeEvent, nativeEvent.button === 2 ? openCanvasMenu : undefined);
  } else if (isTouchPanning()) {
    // Panning by touch draws no rectangle that could replace the selection, so the press clears
    // it.
    canvas.select([]);
    startPanning(nativeEvent);
  } else startSelecting(nativeEvent);
}
