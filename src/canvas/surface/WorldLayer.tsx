import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../store.ts';
import styles from './surface.module.css';

/** Everything that lies on the canvas moves with this one element; panning renders nothing. */
export function WorldLayer({ children }: { children: ReactNode }) {
  const world = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    let sharpening: ReturnType<typeof setTimeout> | undefined;
    const place = ({ x, y, zoom }: Viewport, before?: Viewport) => {
      const style = world.current?.style;
      if (!style) return;
      style.transform = `translate(${x}px, ${y}px) scale(${zoom})`;
      if (zoom === before?.zoom) return;
      // Controls on cards keep their size on the screen by this. Setting it restyles every card, so
      // it stays as it is where they stop growing, which is also where most cards are in view.
      const readableZoom = String(Math.max(zoom, 0.5));
      if (style.getPropertyValue('--zoom') !== readableZoom) {
        style.setProperty('--zoom', readableZoom);
      }
      clearTimeout(sharpening);
      sharpening = setTimeout(() => sharpen(style), 160);
    };
    place(canvas.getState().viewport);
    const unsubscribe = canvas.subscribe(({ viewport }, before) => {
      if (viewport !== before.viewport) place(viewport, before.viewport);
    });
    return () => {
      clearTimeout(sharpening);
      unsubscribe();
    };
  }, []);
  return (
    <div ref={world} className={styles.world} data-canvas-world>
      {children}
    </div>
  );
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
