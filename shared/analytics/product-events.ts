/*
 * Gives product events their names and sends them through `capturePosthogEvent`. Most functions
 * just choose a name and defaults, and pass on its result. Signing in does more: it stores the
 * user for the tab, tells the browser SDK if there is one, and then sends two events in order.
 */
import {
  capturePosthogEvent,
  type EventContext,
  findBrowserSdk,
  type SendResult,
} from './capture.ts';
import { rememberIdentifiedUser, toId } from './identity.ts';
import { toText } from './redact.ts';
import { sanitizeProperties } from './sanitize.ts';
import { posthogKey } from './settings.ts';

type Fields = Record<string, unknown>;

const LONGEST_MAIL_ADDRESS = 254;
const MAIL_ADDRESS = /^[a-z\d._%+-]+@[a-z\d.-]+\.[a-z]{2,}$/;

export const trackProductEvent = capturePosthogEvent;

/** Records that a user has signed in. Later events of the window belong to them. */
export async function identifyProductUser(
  userId: string,
  extra: EventContext & { email?: string; method?: string } = {},
): Promise<SendResult> {
  // Without a usable id or an analytics key, nothing is stored or sent.
  const id = toId(userId) || toId(extra.distinctId);
  if (!id || !posthogKey()) return { skipped: true };

  const { surface = 'desktop', method = '' } = extra;
  const email = toText(extra.email).trim().toLowerCase().slice(0, LONGEST_MAIL_ADDRESS);
  // An address that doesn't fit the pattern is left out, and the sign-in is still recorded.
  const person = {
    ...sanitizeProperties({ surface }),
    ...(MAIL_ADDRESS.test(email) && { email }),
  };
  rememberIdentifiedUser({ id, person });
  try {
    findBrowserSdk()?.identify(id, person);
  } catch {
    // The "$identify" event below carries the same data.
  }
  // The cleaned `id` comes after the spread so that both events carry the same one, whatever
  // `extra` holds.
  const context = { ...extra, surface, userId: id };
  // `$set` is passed on unsanitized for this event name alone, which is how the person's fields
  // get through.
  await capturePosthogEvent('$identify', { $set: person }, context);
  return capturePosthogEvent('product.signed_in', { surface, method }, context);
}

export function trackGeneration(properties: Fields, extra?: EventContext) {
  // A status other than "failed", "started" or "pending" counts as success, even a missing one.
  const { status } = properties;
  if (status === 'failed')
    return capturePosthogEvent('product.generation_failed', properties, extra);
  const isStart = status === 'started' || status === 'pending';
  const event = isStart ? 'product.generation_started' : 'product.generation_succeeded';
  return capturePosthogEvent(event, properties, extra);
}

/**
 * A surface in `extra` takes the place of "agent".
 */
export const trackAgentRun = (properties: Fields, extra?: EventContext) =>
  capturePosthogEvent('product.agent_run', properties, { surface: 'agent', ...extra });

export const trackOnboarding = (properties: Fields, extra?: EventContext) =>
  capturePosthogEvent('product.onboarding', properties, extra);

/**
 * Either spelling of the type is accepted, with `node_type` first.
 */
export const trackNodeCreated = (
  { node_type, nodeType, source }: { node_type?: string; nodeType?: string; source?: string },
  extra?: EventContext,
) =>
  capturePosthogEvent(
    'product.node_created',
    { node_type: node_type || nodeType || '', source: source || 'canvas' },
    extra,
  );
