import '../ui/theme.css';
import { createRoot } from 'react-dom/client';
import { type CanvasName, canvases } from '../../tests/fixtures/canvases.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { canvas } from '../document/store.ts';
import { Alerts } from '../ui/alerts.tsx';
import { canvasActions } from './actions/index.ts';
import { CanvasSurface } from './CanvasSurface.tsx';
import { CanvasContextMenu } from './menus/CanvasContextMenu.tsx';
import { AwayNotice } from './notices/AwayNotice.tsx';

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
  loadAgents: () => import('../agents/index.ts'),
  loadComposer: () => import('../ui/prompt-input/sample-page.tsx'),
  loadVideoFrames: () => import('../generation/video-frames.ts'),
  loadSurroundings: () => import('../canvas-page-surroundings.ts'),
});
createRoot(document.getElementById('root') as HTMLElement).render(
  <>
    <CanvasSurface />
    <AwayNotice />
    <CanvasContextMenu />
    <Alerts />
  </>,
);
