import '../backend/shell.ts';

const ENTRY_SCRIPT = /^\/assets\/index-[^/]+\.js$/;
const ENTRY_STYLE = /^\/assets\/index-[^/]+\.css$/;

function toSameOriginPath(address: string | null) {
  if (!address || !URL.canParse(address, location.href)) return null;
  const { origin, pathname } = new URL(address, location.href);
  return origin === location.origin ? pathname : null;
}

/** Identifies the build that a start page belongs to; null for a page without a build. */
export function getIndexAssetFingerprint(page: Document): string | null {
  const pathsOf = (elements: string, attribute: string, entry: RegExp) =>
    [...page.querySelectorAll(elements)]
      .map((element) => toSameOriginPath(element.getAttribute(attribute)))
      .filter((path) => path !== null && entry.test(path));
  const scripts = pathsOf('script[src]', 'src', ENTRY_SCRIPT);
  if (scripts.length === 0) return null;
  const styles = pathsOf('link[rel~="stylesheet"]', 'href', ENTRY_STYLE);
  return [...scripts, ...styles].sort().join('|');
}

/** Loads the start page again and identifies the server's current build. */
export async function checkForWebUpdate() {
  const answer = await fetch(`/?morlavex-update-check=${Date.now()}`, {
    cache: 'no-store',
    credentials: 'same-origin',
    headers: { 'Cache-Control': 'no-cache', Pragma: 'no-cache' },
  });
  if (!answer.ok) return null;
  return getIndexAssetFingerprint(
    new DOMParser().parseFromString(await answer.text(), 'text/html'),
  );
}

async function refreshServiceWorkers() {
  const registrations = await navigator.serviceWorker?.getRegistrations();
  await Promise.all(registrations?.map((worker) => worker.update()) ?? []);
}

interface Watching {
  /** Called once at most. */
  onUpdateAvailable(): void;
  initialDelayMs?: number;
  checkIntervalMs?: number;
}

/** In a browser, checks regularly whether the server has a newer build of the page. */
export function startWebUpdateWatcher({
  onUpdateAvailable,
  initialDelayMs = 10_000,
  checkIntervalMs = 60_000,
}: Watching) {
  const running = window.morlavex ? null : getIndexAssetFingerprint(document);
  if (!running) return () => {};
  const ending = new AbortController();
  const { signal } = ending;
  let isChecking = false;

  function report() {
    if (signal.aborted) return;
    stop();
    onUpdateAvailable();
  }

  async function check() {
    if (isChecking || signal.aborted) return;
    isChecking = true;
    try {
      await refreshServiceWorkers().catch(() => {});
      const served = await checkForWebUpdate();
      if (served && served !== running) report();
    } catch {
      // The browser may be offline. The next check will tell.
    } finally {
      isChecking = false;
    }
  }

  const first = setTimeout(check, initialDelayMs);
  const repeated = setInterval(check, checkIntervalMs);
  const checkWhenSeen = () => {
    if (document.visibilityState !== 'hidden') check();
  };
  window.addEventListener('focus', checkWhenSeen, { signal });
  window.addEventListener('online', checkWhenSeen, { signal });
  document.addEventListener('visibilitychange', checkWhenSeen, { signal });

  // When a service worker takes over for the first time, there is no newer build.
  const workers = navigator.serviceWorker;
  let isControlled = Boolean(workers?.controller);
  const onNewController = () => {
    if (isControlled) report();
    isControlled = true;
  };
  workers?.addEventListener('controllerchange', onNewController, { signal });

  function stop() {
    ending.abort();
    clearTimeout(first);
    clearInterval(repeated);
  }
  return stop;
}
