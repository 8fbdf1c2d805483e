const LOCK = 'morlavex.page';
/** A page that is loaded again may have to wait so long for itself, which nobody needs to know. */
const GONE_WITHIN_MS = 500;

/**
 * Waits until no other tab of this browser has the page open, and calls `tellToWait` if that takes a while.
 * The browser frees the lock as soon as the other tab has gone, even if it has crashed.
 */
export const waitForOtherTabs = (tellToWait: () => void) =>
  new Promise<void>((goOn) => {
    let hasWaited = false;

    function request() {
      const telling = setTimeout(() => {
        hasWaited = true;
        tellToWait();
      }, GONE_WITHIN_MS);
      navigator.locks
        .request(LOCK, () => {
          clearTimeout(telling);
          if (document.hidden) {
            // Nobody looks at this tab, so it leaves the turn to the other one, which may only be loaded again.
            document.addEventListener('visibilitychange', request, { once: true });
            return undefined;
          }
          // What the other tab has stored meanwhile, and a newer build, are read at the start.
          if (hasWaited) location.reload();
          else goOn();
          return new Promise(() => {});
        })
        // The browser refuses a lock that gets free while the page is paused.
        .catch(() => setTimeout(request, GONE_WITHIN_MS));
    }

    request();
  });
