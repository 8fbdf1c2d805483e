// This build of the SDK brings its parts along and never loads further code from the network.
import 'posthog-js/dist/exception-autocapture';
import 'posthog-js/dist/posthog-recorder';
import posthog, { type PostHogConfig } from 'posthog-js/dist/module.no-external';
import { readIdentifiedUser } from '../../shared/analytics/identity.ts';
import type { AnalyticsSettings } from '../../shared/analytics/settings.ts';

const OPTIONS: Partial<PostHogConfig> = {
  person_profiles: 'identified_only',
  persistence: 'localStorage',
  capture_pageview: false,
  capture_pageleave: true,
  capture_exceptions: true,
  // Automatic click events would contain the text of the clicked element.
  autocapture: false,
  capture_heatmaps: false,
  // The SDK takes a window that is controlled through its debugging port for a crawler.
  opt_out_useragent_filter: true,
  // Nobody uses feature flags, and requesting them would send the e-mail address.
  advanced_disable_feature_flags: true,
  // The addresses of requests contain the names of library files.
  capture_performance: false,
  // Recordings are compressed at this point, so their text can't be searched.
  before_send: (event) =>
    event?.event === '$snapshot' ? event : JSON.parse(withoutOwnPath(JSON.stringify(event))),
  disable_session_recording: false,
  enable_recording_console_log: false,
  session_recording: {
    // The window is full of the person's own texts and names, so no text is recorded.
    maskAllInputs: true,
    maskTextSelector: '*',
    maskAttributeFn: (name, value) => (WORDED_ATTRIBUTE.test(name) ? '' : withoutOwnPath(value)),
    maskCapturedNetworkRequestFn: (request) => ({
      ...request,
      name: withoutOwnPath(request.name ?? ''),
    }),
    blockSelector: '[data-ph-no-capture], video, canvas, img',
    captureCanvas: { recordCanvas: false },
    recordCrossOriginIframes: false,
  },
};

const WORDED_ATTRIBUTE =
  /^(?:title|alt|placeholder|value|label|content|download|href|src|srcset|poster|aria-.+|data-(?!testid).+)$/i;

/**
 * Removes the page's own address from a text: it contains the person's home folder, and many events
 * include it.
 */
function withoutOwnPath(text: string) {
  if (location.protocol !== 'file:') return text;
  const { href, pathname } = new URL('.', location.href);
  return text.replaceAll(href, 'app:///').replaceAll(pathname, '/');
}

/** Starts the SDK, only once in the life of the page. Product events then use it too. */
export function startBrowserSdk({ token, apiUrl, uiHost }: AnalyticsSettings) {
  if (posthog.__loaded) return;
  posthog.init(token, { ...OPTIONS, api_host: apiUrl, ui_host: uiHost });
  // The person may have signed in before the canvas opened.
  const user = readIdentifiedUser();
  if (user) posthog.identify(user.id, user.person);
  Object.assign(window, { posthog });
}
