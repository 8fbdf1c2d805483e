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
  // Clicks would be sent with the words on what was clicked.
  autocapture: false,
  capture_heatmaps: false,
  // A window driven through its debugging port looks like a crawler to the SDK.
  opt_out_useragent_filter: true,
  // Asking for flags nobody reads would send the e-mail address along.
  advanced_disable_feature_flags: true,
  // The requests of the window name what people keep in their library.
  capture_performance: false,
  // Recordings are packed already when they come by here.
  before_send: (event) =>
    event?.event === '$snapshot' ? event : JSON.parse(withoutOwnPath(JSON.stringify(event))),
  disable_session_recording: false,
  enable_recording_console_log: false,
  session_recording: {
    // What people write and name stands all over the window, so no word of it is recorded.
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

/** The page's own address names the home folder of the person, and many events carry it. */
function withoutOwnPath(text: string) {
  if (location.protocol !== 'file:') return text;
  const { href, pathname } = new URL('.', location.href);
  return text.replaceAll(href, 'app:///').replaceAll(pathname, '/');
}

/** Starts the SDK once in the life of the page. Product events find it there and go through it. */
export function startBrowserSdk({ token, apiUrl, uiHost }: AnalyticsSettings) {
  if (posthog.__loaded) return;
  posthog.init(token, { ...OPTIONS, api_host: apiUrl, ui_host: uiHost });
  // Whoever signed in before the canvas opened.
  const user = readIdentifiedUser();
  if (user) posthog.identify(user.id, user.person);
  Object.assign(window, { posthog });
}
