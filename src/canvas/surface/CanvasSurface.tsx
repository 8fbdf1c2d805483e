import { type PointerEvent, useEffect, useRef } from 'react';
import { listenForShortcuts } from '../actions/shortcuts.ts';
import { soundNodes } from '../canvas-sounds.ts';
import { listenForClipboard } from '../clipboard/system-clipboard.ts';
import { ConnectionEdges } from '../edges/ConnectionEdges.tsx';
import { followAtEdges } from '../gestures/edge-auto-pan.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { startPanning } from '../gestures/pan-canvas.ts';
import { attachCanvasPinchZoom } from '../gestures/pinch.ts';
import { startSelecting } from '../gestures/select-box.ts';
import { handleWheel } from '../gestures/wheel.ts';
import { handleContextMenu, handleDoubleClick, openCanvasMenu } from '../menus/open-menu.ts';
import { canvas } from '../store.ts';
import { isTouchPanning, useTouchMode } from '../touch-mode.ts';
import { DotGrid } from './DotGrid.tsx';
import { NodeLayer } from './NodeLayer.tsx';
import { SelectionRectangle } from './SelectionRectangle.tsx';
import styles from './surface.module.css';
import { setSurfaceElement } from './surface-element.ts';
import { WorldLayer } from './WorldLayer.tsx';

/** The unbounded canvas: grid, nodes and whatever the pointer does to them. */
export function CanvasSurface() {
  const surface = useRef<HTMLDivElement>(null);
  const isPanning = useGestures((gestures) => gestures.isPanning);
  const isMovingNodes = useGestures((gestures) => gestures.isMovingNodes);
  const isConnecting = useGestures((gestures) => gestures.connection !== undefined);
  const isTouchMode = useTouchMode(({ isOn }) => isOn);

  useEffect(() => {
    const element = surface.current as HTMLElement;
    setSurfaceElement(element);
    // React's own wheel listener is passive: the page would zoom along with the canvas.
    element.addEventListener('wheel', handleWheel, { passive: false });
    const stops = [
      attachCanvasPinchZoom(element),
      followAtEdges(),
      listenForShortcuts(),
      listenForClipboard(element),
      soundNodes(),
    ];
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
      id="canvas-background"
      data-testid="canvas-background"
      className={styles.surface}
      data-canvas-panning={isPanning || undefined}
      data-canvas-node-dragging={isMovingNodes || undefined}
      data-canvas-connecting={isConnecting || undefined}
      data-touch-mode={isTouchMode || undefined}
      onPointerDown={pressBackground}
      onDoubleClick={handleDoubleClick}
      onContextMenu={handleContextMenu}
    >
      <DotGrid />
      <div className={styles.sheen} />
      <WorldLayer>
        <ConnectionEdges />
        <NodeLayer />
      </WorldLayer>
      <SelectionRectangle />
    </div>
  );
}

function pressBackground({ target, currentTarget, nativeEvent }: PointerEvent) {
  if (target !== currentTarget) return;
  canvas.selectConnection(undefined);
  if (nativeEvent.button !== 0) {
    startPanning(nativeEvent, nativeEvent.button === 2 ? openCanvasMenu : undefined);
  } else if (isTouchPanning()) {
    canvas.select([]);
    startPanning(nativeEvent);
  } else startSelecting(nativeEvent);
}
