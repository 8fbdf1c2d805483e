import { pageSettings } from '../backend/page-settings.ts';

type ProductAnalytics = typeof import('../../shared/product-analytics.ts');

/** Tells the analytics service something. Without a token nothing is loaded, let alone sent. */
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
