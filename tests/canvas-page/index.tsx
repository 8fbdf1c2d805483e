import '../../src/ui/theme.css';
import { createRoot } from 'react-dom/client';
import { canvasActions } from '../../src/canvas/actions/index.ts';
import { CanvasSurface } from '../../src/canvas/CanvasSurface.tsx';
import { CanvasContextMenu } from '../../src/canvas/menus/CanvasContextMenu.tsx';
import { AwayNotice } from '../../src/canvas/notices/AwayNotice.tsx';
import { EMPTY_DOCUMENT } from '../../src/document/document.ts';
import { canvas } from '../../src/document/store.ts';
import { Alerts } from '../../src/ui/alerts.tsx';
import { type CanvasName, canvases } from '../fixtures/canvases.ts';

/**
 * A page with the canvas alone, for developers, tests and benchmarks. The application doesn't use it.
 */
const query = new URLSearchParams(location.search);
const make = canvases[query.get('canvas') as CanvasName] ?? canvases.states;
const [x = 80, y = 80, zoom = 0.6] = (query.get('view') ?? '')
  .split(',')
  .filter(Boolean)
  .map(Number);
canvas.open({ ...EMPTY_DOCUMENT, nodes: make(), viewport: { x, y, zoom } });

// Tests read the canvas here and set up states that would take long to reach by hand.
Object.assign(window, {
  canvas,
  canvasActions,
  loadAgents: () => import('../../src/agents/index.ts'),
  loadComposer: () => import('../../src/ui/prompt-input/sample-page.tsx'),
  loadVideoFrames: () => import('../../src/generation/video-frames.ts'),
  loadSurroundings: () => import('./surroundings.ts'),
});
createRoot(document.getElementById('root') as HTMLElement).render(
  <>
    <CanvasSurface />
    <AwayNotice />
    <CanvasContextMenu />
    <Alerts />
  </>,
);
