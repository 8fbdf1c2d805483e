import { useEffect, useRef } from 'react';
import { clamp } from '../../shared/clamp.ts';
import type { Viewport } from '../../shared/workflow-node.ts';
import { canvas } from '../document/store.ts';
import { useAppearance } from '../ui/appearance.ts';
import { whenViewRests } from './surface/resting-zoom.ts';
import { surfaceSize } from './surface/surface-element.ts';
import styles from './surface.module.css';

/** The grids by zoom: when zooming out, coarser ones replace finer ones. */
const LEVELS = [
  { step: 64, minZoom: -1, fullOpacityZoom: 0.15 },
  { step: 16, minZoom: 0.05, fullOpacityZoom: 0.375 },
  { step: 4, minZoom: 0.15, fullOpacityZoom: 1 },
  { step: 1, minZoom: 0.7, fullOpacityZoom: 2.5 },
];

const SPACINGS = { small: 10, medium: 14, large: 18 };

const gridOpacity = (zoom: number, level: (typeof LEVELS)[number]) =>
  clamp((zoom - level.minZoom) / (level.fullOpacityZoom - level.minZoom), 0, 1);

/** How many pixels around the window are covered with dots too. */
const MARGIN = 256;
/** While zooming, the dots are drawn again only when their size is off by this share. */
const ZOOM_STEP = 0.2;

/**
 * The dots of the background. While the view moves, they move as one finished picture; they are drawn
 * again at the picture's end and at every step of a zoom.
 */
export function CanvasDotGrid() {
  const spacing = useAppearance('backgroundSpacing');
  const grid = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const base = SPACINGS[spacing];
    let drawn: Viewport;
    const draw = (viewport: Viewport) => {
      drawn = viewport;
      if (!grid.current) return;
      grid.current.style.transform = '';
      drawDots(grid.current, base, viewport);
    };
    const follow = (viewport: Viewport) => {
      const scale = viewport.zoom / drawn.zoom;
      const x = viewport.x - drawn.x * scale;
      const y = viewport.y - drawn.y * scale;
      const { width, height } = surfaceSize();
      const isFilled = (start: number, length: number) =>
        start <= MARGIN * scale && start + (length + MARGIN) * scale >= length;
      const isClose = Math.abs(scale - 1) < ZOOM_STEP;
      if (!isClose || !isFilled(x, width) || !isFilled(y, height)) draw(viewport);
      else if (grid.current) {
        grid.current.style.transform = `translate(${x}px, ${y}px) scale(${scale})`;
      }
    };
    draw(canvas.getState().viewport);
    const stops = [
      whenViewRests(() => draw(canvas.getState().viewport)),
      canvas.subscribe(({ viewport }, before) => {
        if (viewport !== before.viewport) follow(viewport);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [spacing]);

  return (
    <div
      ref={grid}
      className={styles.grid}
      style={{ inset: -MARGIN, transformOrigin: `${MARGIN}px ${MARGIN}px` }}
      aria-hidden
    >
      {LEVELS.map(({ step }) => (
        <div key={step} className={styles.dots} />
      ))}
    </div>
  );
}

function drawDots(grid: HTMLElement, base: number, { x, y, zoom }: Viewport) {
  const layers = [...grid.children] as HTMLElement[];
  for (const [i, level] of LEVELS.entries()) {
    const layer = layers[i];
    if (!layer) continue;
    const size = base * level.step * zoom;
    const opacity = gridOpacity(zoom, level);
    layer.hidden = opacity === 0;
    if (layer.hidden) continue;
    layer.style.opacity = String(opacity);
    layer.style.backgroundSize = `${size}px ${size}px`;
    // A tile has its dot in the middle, and a dot belongs on the canvas's origin.
    layer.style.backgroundPosition = `${MARGIN + x - size / 2}px ${MARGIN + y - size / 2}px`;
  }
}
