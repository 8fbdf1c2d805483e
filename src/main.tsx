/*
 * Starts the app: it sets up the behaviour of the whole page, then mounts React into `#root`.
 * Where `window.morlavex` exists the app renders at once; otherwise it first waits for other tabs
 * and later registers a service worker.
 */
import './ui/theme.css';
import { createRoot } from 'react-dom/client';
import { waitForOtherTabs } from './backend/browser/only-page.ts';
import { finishOrders } from './backend/shell.ts';
import { applyContentPolicy } from './content-policy.ts';
import { DesktopAuthGate, loadCanvas } from './DesktopAuthGate.tsx';
import { readVerifiedSession } from './session/verified-session.ts';
import { confineHeldKeys } from './ui/confine-held-keys.ts';
import { CrashGuard } from './ui/crash-guard.tsx';
import { keepWordsUnmarked } from './ui/keep-words-unmarked.ts';
import { leaveKeysToComposition } from './ui/leave-keys-to-composition.ts';
import { markPictures } from './ui/mark-pictures.ts';
import { OtherTabNotice } from './ui/other-tab-notice.tsx';
import { startEmptyOnce } from './workflow/last-project.ts';

applyContentPolicy();
leaveKeysToComposition();
keepWordsUnmarked();
markPictures();
confineHeldKeys();
performance.mark('morlavex:entry-ready');

const isAppleDesktop = window.morlavex && /Mac|iPhone|iPad|iPod/.test(navigator.platform);
document.documentElement.classList.toggle('apple-desktop', Boolean(isAppleDesktop));

window.addEventListener('error', ({ message, filename, lineno, colno, error }) =>
  console.error('[Renderer Error]', { message, filename, lineno, colno, stack: error?.stack }),
);
// A promise can be rejected with any value. For a plain string there is no `message`, so the
// string itself is logged.
window.addEventListener('unhandledrejection', ({ reason }) =>
  console.error('[Renderer UnhandledRejection]', {
    message: reason?.message ?? String(reason),
    stack: reason?.stack,
  }),
);

const container = document.getElementById('root');
if (!container) throw new Error('Could not find root element to mount to');
/**
 * The notice about other tabs and the app share this root, so rendering the app replaces the
 * notice.
 */
const root = createRoot(container);

/**
 * The early loading of the canvas isn't awaited, and its failure is ignored here, so it can't hold
 * up the first render.
 */
function start() {
  // Somebody was here before: the canvas will be asked for in a moment.
  if (readVerifiedSession()) loadCanvas().catch(() => {});
  root.render(
    <CrashGuard prepareEmptyStart={startEmptyOnce} finishWork={finishOrders}>
      <DesktopAuthGate />
    </CrashGuard>,
  );
}

if (window.morlavex) start();
else waitForOtherTabs(() => root.render(<OtherTabNotice />)).then(start);

/**
 * Browsers don't register service workers for pages opened from a file.
 */
const isOfflineWorkerWanted =
  !window.morlavex && 'serviceWorker' in navigator && location.protocol !== 'file:';
if (isOfflineWorkerWanted) {
  const register = () => navigator.serviceWorker.register('/service-worker.js').catch(() => {});
  // Once the page is complete, `load` has already fired and a listener would never run.
  if (document.readyState === 'complete') register();
  else window.addEventListener('load', register, { once: true });
}
