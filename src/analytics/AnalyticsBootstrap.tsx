import { useEffect } from 'react';
import { pageSettings } from '../backend/page-settings.ts';

/** Starts the analytics service's SDK together with the canvas, if there is a token for it. */
export function AnalyticsBootstrap() {
  useEffect(() => {
    const { analytics } = pageSettings;
    if (!analytics.token) return;
    let isGone = false;
    import('./browser-sdk.ts')
      .then(({ startBrowserSdk }) => !isGone && startBrowserSdk(analytics))
      // Events are also sent without the SDK.
      .catch(() => {});
    return () => {
      isGone = true;
    };
  }, []);
  return null;
}
