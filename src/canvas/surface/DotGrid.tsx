import { useEffect, useRef } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import type { Viewport } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { useAppearance } from '../../ui/appearance.ts';
import styles from './surface.module.css';

/** Coarser grids take over as one zooms out. */
const LEVELS = [
  { step: 64, minZoom: -1, fullOpacityZoom: 0.15 },
  { step: 16, minZoom: 0.05, fullOpacityZoom: 0.375 },
  { step: 4, minZoom: 0.15, fullOpacityZoom: 1 },
  { step: 1, minZoom: 0.7, fullOpacityZoom: 2.5 },
];

const SPACINGS = { small: 10, medium: 14, large: 18 };

const gridOpacity = (zoom: number, level: (typeof LEVELS)[number]) =>
  clamp((zoom - level.minZoom) / (level.fullOpacityZoom - level.minZoom), 0, 1);

/** Dots that stay fixed to the canvas. The view moves them without a render. */
export function DotGrid() {
  const spacing = useAppearance('backgroundSpacing');
  const grid = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const base = SPACINGS[spacing];
    const place = ({ x, y, zoom }: Viewport) => {
      const layers = [...(grid.current?.children ?? [])] as HTMLElement[];
      for (const [i, level] of LEVELS.entries()) {
        const layer = layers[i];
        if (!layer) continue;
        const size = base * level.step * zoom;
        const opacity = gridOpacity(zoom, level);
        layer.hidden = opacity === 0;
        if (layer.hidden) continue;
        layer.style.opacity = String(opacity);
        layer.style.backgroundSize = `${size}px ${size}px`;
        // A tile draws its dot in the middle, and the dot belongs on the canvas's own origin.
        layer.style.backgroundPosition = `${x - size / 2}px ${y - size / 2}px`;
      }
    };
    place(canvas.getState().viewport);
    return canvas.subscribe(({ viewport }, before) => {
      if (viewport !== before.viewport) place(viewport);
    });
  }, [spacing]);

  return (
    <div ref={grid} className={styles.grid} aria-hidden>
      {LEVELS.map(({ step }) => (
        <div key={step} className={styles.dots} />
      ))}
    </div>
  );
}
