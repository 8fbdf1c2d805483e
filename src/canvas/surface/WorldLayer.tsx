import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { NodeLayer } from './NodeLayer.tsx';
import { whenZoomRests, whenZoomRestsLong, whileZooming } from './resting-zoom.ts';
import styles from './surface.module.css';
import { useDrawnNodes } from './visible-nodes.ts';

const MANY = 40;
/** On the way to another zoom, controls on cards may be this much too large or too small. */
const ZOOM_STEP = 0.1;

/** Everything that lies on the canvas moves with this one element; panning renders nothing. */
export function WorldLayer({ children }: { children: ReactNode }) {
  const world = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const place = ({ x, y, zoom }: Viewport, before?: Viewport) => {
      const style = world.current?.style;
      if (!style) return;
      style.transform = `translate(${x}px, ${y}px) scale(${zoom})`;
      if (before && zoom !== before.zoom) world.current?.toggleAttribute('data-zooming', true);
    };
    const follow = (step = 0) => {
      const style = world.current?.style;
      if (style) setReadableZoom(style, canvas.getState().viewport.zoom, step);
    };
    place(canvas.getState().viewport);
    follow();
    const stops = [
      whileZooming(() => follow(ZOOM_STEP)),
      whenZoomRests(() => {
        if (!world.current) return;
        follow();
        sharpen(world.current.style);
      }),
      whenZoomRestsLong(() => world.current?.toggleAttribute('data-zooming', false)),
      canvas.subscribe(({ viewport }, before) => {
        if (viewport !== before.viewport) place(viewport, before.viewport);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  const nodes = useDrawnNodes();
  return (
    <div
      ref={world}
      className={styles.world}
      data-canvas-world
      data-crowded={nodes.length > MANY || undefined}
    >
      {children}
      <NodeLayer nodes={nodes} />
    </div>
  );
}

/**
 * Controls on cards keep their size on the screen by this. It restyles every card, so it stays as it is
 * where they stop growing, which is also where most cards are in view, and follows in steps elsewhere.
 */
function setReadableZoom(style: CSSStyleDeclaration, zoom: number, step = 0) {
  const next = Math.max(zoom, 0.5);
  const last = Number(style.getPropertyValue('--zoom'));
  if (next !== last && !(Math.abs(next / last - 1) < step)) {
    style.setProperty('--zoom', String(next));
  }
}

/**
 * A layer that is told to move is scaled as the picture it once was, so after zooming in its words are
 * blurred. For two frames it is an ordinary element, and drawn anew.
 */
function sharpen(style: CSSStyleDeclaration) {
  style.willChange = 'auto';
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      style.willChange = '';
    }),
  );
}
