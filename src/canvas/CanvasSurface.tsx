/*
 * Holds the element that receives the canvas's input and hands each kind of event to its own
 * module. Mounting registers the element for others to measure, then starts the listeners;
 * unmounting undoes both. Presses on the background go through `pressCanvas`, which chooses
 * between panning and a selection box. Gesture flags from a shared store come back as data
 * attributes on the element.
 */
import { type PointerEvent, useEffect, useRef } from 'react';
import { canvas } from '../document/store.ts';
import { isTextEntryTarget } from '../ui/key-target.ts';
import { listenForShortcuts } from './actions/shortcuts.ts';
import { useGestures } from './activity/gesture-store.ts';
import { letOneSound } from './activity/one-sound.ts';
import { keepPendingMediaWithProjects } from './activity/pending-media.ts';
import { isTouchPanning } from './activity/touch-mode.ts';
import { BlueprintGhost } from './blueprints/BlueprintGhost.tsx';
import { CanvasDotGrid } from './CanvasDotGrid.tsx';
import { playNodeSounds } from './canvas-sounds.ts';
import { ConnectionEdges } from './edges/ConnectionEdges.tsx';
import { keepFocus } from './focus/card-focus.ts';
import { doubleClickOrigin, trackDoubleClickOrigin } from './gestures/click-origin.ts';
import { startEdgeAutoPan } from './gestures/edge-auto-pan.ts';
import { followLongPress } from './gestures/long-press.ts';
import { startPanning } from './gestures/pan-canvas.ts';
import { attachCanvasPinchZoom } from './gestures/pinch.ts';
import { framePickedNodes, selectCardOfButton } from './gestures/press-node.ts';
import { startSelection } from './gestures/select-box.ts';
import { handleWheel } from './gestures/wheel.ts';
import { handleCanvasKey } from './keyboard/canvas-keys.ts';
import { keepFocusAtPress } from './keyboard/press-focus.ts';
import { listenForDrops } from './listen-for-drops.ts';
import { handleContextMenu, handleDoubleClick, openCanvasMenu } from './menus/open-menu.ts';
import { SelectionRectangle } from './SelectionRectangle.tsx';
import { setSurfaceElement } from './surface/surface-element.ts';
import styles from './surface.module.css';
import { listenForClipboard } from './system-clipboard.ts';
import { PendingMediaCards } from './uploads/PendingMediaCards.tsx';
import { followResults } from './view/follow-results.ts';
import { viewOnDoubleClick } from './view-on-double-click.ts';
import { WorldLayer } from './WorldLayer.tsx';

/** The unbounded canvas, which handles the pointer, the wheel and the keys. */
export function CanvasSurface() {
  const surface = useRef<HTMLDivElement>(null);
  // These three become data attributes below. `|| undefined` there removes an attribute, where
  // React would write a false one out as "false".
  const isCanvasPanning = useGestures((gestures) => gestures.isCanvasPanning);
  const isNodeDragging = useGestures((gestures) => gestures.isNodeDragging);
  // Reduced to a boolean, because the element only needs to know whether a connection is being
  // drawn, not how it changes with the pointer.
  const isConnecting = useGestures((gestures) => gestures.connection !== undefined);

  useEffect(() => {
    // The cast holds because the `div` is rendered unconditionally, and React sets refs before it
    // runs effects.
    const element = surface.current as HTMLElement;
    // Comes before the listeners below, so that they can look the element up from the start.
    // Effects of child components have already run by now, so a child can't count on the element
    // while it mounts.
    setSurfaceElement(element);
    // React's own wheel listener can't prevent the browser from zooming the page.
    element.addEventListener('wheel', handleWheel, { passive: false });
    // Each of these calls returns the function that ends it. One added here must do the same,
    // since the cleanup calls every entry.
    const stops = [
      attachCanvasPinchZoom(element),
      startEdgeAutoPan(),
      trackDoubleClickOrigin(),
      framePickedNodes(),
      followLongPress(element),
      viewOnDoubleClick(element),
      letOneSound(element),
      listenForShortcuts(),
      listenForClipboard(element),
      playNodeSounds(),
      keepFocus(element),
      keepFocusAtPress(),
      listenForDrops(element),
      keepPendingMediaWithProjects(),
      followResults(),
    ];
    return () => {
      setSurfaceElement(null);
      // Removal works only with the same function that was added, so `handleWheel` must not be
      // wrapped in an inline function in either place.
      element.removeEventListener('wheel', handleWheel);
      for (const stop of stops) stop();
    };
  }, []);

  // `selectCardOfButton` listens in the capture phase, so it runs before the click handlers of the
  // buttons inside cards. The other handlers get their events as these bubble up from the cards.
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
      data-canvas-panning={isCanvasPanning || undefined}
      data-canvas-node-dragging={isNodeDragging || undefined}
      data-canvas-connecting={isConnecting || undefined}
      onPointerDown={pressCanvas}
      onClickCapture={selectCardOfButton}
      onDoubleClick={handleDoubleClick}
      onContextMenu={handleContextMenu}
      onKeyDown={handleCanvasKey}
    >
      <CanvasDotGrid />
      <div className={styles.sheen} />
      <WorldLayer>
        <ConnectionEdges />
        <PendingMediaCards />
        <BlueprintGhost />
      </WorldLayer>
      <SelectionRectangle />
    </div>
  );
}

/**
 * Buttons are 0 for left, 1 for middle and 2 for right. Other than with the middle button, a press
 * counts only if it hits the surface itself, so a press on a card is left to the card.
 */
function pressCanvas({ target, currentTarget, nativeEvent }: PointerEvent) {
  // The middle button pans from anywhere except the text field that has the focus.
  const isMeant =
    nativeEvent.button === 1
      ? !isTextEntryTarget(target) || !document.activeElement?.contains(target as Node)
      : target === currentTarget && doubleClickOrigin() === currentTarget;
  if (!isMeant) return;
  // Every accepted press drops the selected connection, whichever button it was and whatever
  // gesture follows.
  canvas.selectConnection(undefined);
  // Only the right button passes `openCanvasMenu` along to the panning. The middle button pans
  // without it.
  if (nativeEvent.button !== 0) {
    startPanning(nativeEvent, nativeEvent.button === 2 ? openCanvasMenu : undefined);
  } else if (isTouchPanning()) {
    // This branch never reaches `startSelection`, so the selected nodes are cleared here.
    canvas.select([]);
    startPanning(nativeEvent);
  } else startSelection(nativeEvent);
}
