import { uuidv7 } from '../uuidv7.ts';
import { distinctIdOf } from './identity.ts';
import { toText } from './redact.ts';
import { sanitizeProperties } from './sanitize.ts';
import { posthogHost, posthogKey } from './settings.ts';

/**
 * The user and the surroundings of an event. The fields that `sanitizeProperties` allows are also
 * sent as properties.
 */
export interface EventContext {
  surface?: string;
  userId?: string;
  distinctId?: string;
  [field: string]: unknown;
}

export type SendResult =
  { skipped: true } | { ok: true; sdk: true } | { ok: boolean; status?: number };

/** The analytics service's browser SDK, if the page has loaded it. */
interface BrowserSdk {
  capture(event: string, properties: object): unknown;
  identify(userId: string, person: object): unknown;
}

const LIBRARY = { $lib: 'morlavex', $lib_version: '2.0.0' };
const LONGEST_NAME = 64;
const EVENT_NAME = /^[a-z\d][\w.:$-]*$/i;

/** The time in the format of the events: UTC, in whole seconds. */
export const utcNow = (date = new Date()) => `${date.toISOString().slice(0, 19)}Z`;

export function findBrowserSdk() {
  const { posthog } = globalThis as { posthog?: Partial<BrowserSdk> };
  return typeof posthog?.capture === 'function' ? (posthog as BrowserSdk) : undefined;
}

/**
 * Sends one product event. Like all functions here it never throws, so callers needn't await it.
 */
export async function capturePosthogEvent(
  event: string,
  properties: Record<string, unknown> = {},
  extra: EventContext = {},
): Promise<SendResult> {
  const name = toText(event).slice(0, LONGEST_NAME);
  const isIdentify = name === '$identify';
  if (!posthogKey() || !(isIdentify || EVENT_NAME.test(name))) return { skipped: true };

  const surface = toText(extra.surface || properties.surface || 'desktop');
  const distinctId = distinctIdOf(extra.userId || extra.distinctId, surface);
  const described = {
    ...contextOf(surface, extra),
    ...sanitizeProperties(properties),
    distinct_id: distinctId,
    ...(isIdentify && properties.$set !== undefined && { $set: properties.$set }),
  };
  try {
    const sdk = findBrowserSdk();
    if (sdk) {
      sdk.capture(name, described);
      return { ok: true, sdk: true };
    }
  } catch {
    // Falls through to the HTTP request below.
  }
  return post('/batch/', name, distinctId, described);
}

/** Sends one event about a call of a language model. */
export async function captureAiEvent(
  event: string,
  properties: Record<string, unknown> = {},
  extra: EventContext = {},
): Promise<SendResult> {
  const name = toText(event).slice(0, LONGEST_NAME);
  if (!posthogKey() || !name.startsWith('$ai_')) return { skipped: true };

  const surface = toText(extra.surface || 'agent');
  const { feature, model, provider } = extra;
  return post('/i/v0/ai/batch/', name, distinctIdOf(extra.userId || extra.distinctId, surface), {
    ...contextOf(surface, extra),
    ...sanitizeProperties({ feature, model, provider }),
    ...properties,
    $ai_span_id: properties.$ai_span_id || uuidv7(),
  });
}

const contextOf = (surface: string, extra: EventContext) => ({
  app: 'morlavex',
  surface,
  ...LIBRARY,
  ...sanitizeProperties(extra),
});

async function post(
  path: string,
  event: string,
  distinct_id: string,
  properties: object,
): Promise<SendResult> {
  try {
    const response = await fetch(`${posthogHost()}${path}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        api_key: posthogKey(),
        batch: [{ event, distinct_id, timestamp: utcNow(), properties }],
      }),
    });
    // The body is cancelled because an unread one keeps the connection open.
    response.body?.cancel().catch(() => {});
    return { ok: response.ok, status: response.status };
  } catch {
    return { ok: false };
  }
}
