import { type PointerEvent, useEffect, useRef } from 'react';
import { ConnectionEdges } from '../edges/ConnectionEdges.tsx';
import { useGestures } from '../gestures/gesture-store.ts';
import { startPanning } from '../gestures/pan-canvas.ts';
import { startSelecting } from '../gestures/select-box.ts';
import { handleWheel } from '../gestures/wheel.ts';
import { canvas } from '../store.ts';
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

  useEffect(() => {
    const element = surface.current;
    setSurfaceElement(element);
    // React's own wheel listener is passive: the page would zoom along with the canvas.
    element?.addEventListener('wheel', handleWheel, { passive: false });
    return () => {
      setSurfaceElement(null);
      element?.removeEventListener('wheel', handleWheel);
    };
  }, []);

  return (
    <div
      ref={surface}
      id="canvas-background"
      data-testid="canvas-background"
      className={styles.surface}
      data-canvas-panning={isPanning || undefined}
      data-canvas-node-dragging={isMovingNodes || undefined}
      data-canvas-connecting={isConnecting || undefined}
      onPointerDown={pressBackground}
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

function pressBackground(event: PointerEvent) {
  if (event.target !== event.currentTarget) return;
  canvas.selectConnection(undefined);
  if (event.button === 0) startSelecting(event.nativeEvent);
  else startPanning(event.nativeEvent);
}
