import { pageSettings } from '../backend/page-settings.ts';

type ProductAnalytics = typeof import('../../shared/product-analytics.ts');

/** Sends an event to the analytics service. Without a token, nothing is loaded or sent. */
export async function report(send: (analytics: ProductAnalytics) => unknown) {
  if (!pageSettings.analytics.token) return;
  try {
    const analytics = await import('../../shared/product-analytics.ts');
    analytics.configureAnalytics(pageSettings.analytics);
    send(analytics);
  } catch (error) {
    console.warn('User analytics unavailable:', error);
  }
}
