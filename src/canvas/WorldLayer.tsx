import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { Viewport } from '../../shared/workflow-node.ts';
import { onWholePixels } from '../document/places/viewport.ts';
import { canvas } from '../document/store.ts';
import { NodeLayer } from './NodeLayer.tsx';
import { whenZoomRests, whileZooming } from './surface/resting-zoom.ts';
import styles from './surface.module.css';
import { useDrawnNodes } from './view/visible-nodes.ts';

const MANY = 40;
/** While zooming, the size of controls on cards is corrected only when it is off by this share. */
const ZOOM_STEP = 0.1;

/** The element that holds everything on the canvas. Panning and zooming only change its `transform`. */
export function WorldLayer({ children }: { children: ReactNode }) {
  const world = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const place = ({ x, y, zoom }: Viewport) => {
      if (world.current) world.current.style.transform = `translate(${x}px, ${y}px) scale(${zoom})`;
    };
    const follow = (step = 0) => {
      const style = content.current?.style;
      if (style) setReadableZoom(style, canvas.getState().viewport.zoom, step);
    };
    const placeSharply = () => place(onWholePixels(canvas.getState().viewport));
    placeSharply();
    follow();
    const stops = [
      whileZooming(() => follow(ZOOM_STEP)),
      whenZoomRests(() => {
        if (!world.current) return;
        follow();
        placeSharply();
        sharpen(world.current.style);
      }),
      canvas.subscribe(({ viewport }, before) => {
        if (viewport === before.viewport) return;
        // While zooming, steps of a pixel would be seen as a tremble.
        if (viewport.zoom === before.viewport.zoom) placeSharply();
        else place(viewport);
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
      {/* The element that moves has no `--zoom`, or its style would take longer in every frame. */}
      <div ref={content}>
        {children}
        <NodeLayer nodes={nodes} />
      </div>
    </div>
  );
}

/** Below this zoom, controls on cards no longer grow. */
const LEAST_READABLE = 0.5;

/**
 * Sets `--zoom`, by which controls on cards keep their size on the screen. Every change restyles all
 * cards, so it changes in steps. The least value is set as soon as it is reached: when zooming out ends,
 * there are many more cards.
 */
function setReadableZoom(style: CSSStyleDeclaration, zoom: number, step = 0) {
  const next = Math.max(zoom, LEAST_READABLE);
  const last = Number(style.getPropertyValue('--zoom'));
  const isDue = next === LEAST_READABLE || Math.abs(next / last - 1) >= step;
  if (next !== last && isDue) style.setProperty('--zoom', String(next));
}

/**
 * The browser scales a moving layer as a picture, so text is blurred after zooming in. Two frames
 * without `will-change` make it draw the text again.
 */
function sharpen(style: CSSStyleDeclaration) {
  style.willChange = 'auto';
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      style.willChange = '';
    }),
  );
}
