import { accountRequests } from './account.ts';
import { blueprintRequests } from './blueprints.ts';
import { generationRequests } from './generation.ts';
import { imageToolRequests } from './image-tools.ts';
import { keyRequests } from './keys.ts';
import { libraryRequests } from './library.ts';
import { linkRequests } from './links.ts';
import { mcpRequests } from './mcp.ts';
import { mediaToolRequests } from './media-tools.ts';
import { projectRequests } from './projects.ts';
import type { Delivery } from './request.ts';
import { shellRequests } from './shell.ts';

/** All requests that the page may send. */
export const requests = {
  ...shellRequests,
  ...generationRequests,
  ...projectRequests,
  ...blueprintRequests,
  ...libraryRequests,
  ...linkRequests,
  ...mediaToolRequests,
  ...keyRequests,
  ...imageToolRequests,
  ...accountRequests,
  ...mcpRequests,
};

export type RequestName = keyof typeof requests;

/** Undefined when there is no request of that name. */
export const deliveryOf = (name: string): Delivery | undefined =>
  Object.hasOwn(requests, name) ? requests[name as RequestName].delivery : undefined;

/** Whether this request may be sent again when its answer is lost. */
export function mayRepeat(name: string, payload: object = {}) {
  const { mayRepeat = false } = deliveryOf(name) ?? {};
  return typeof mayRepeat === 'boolean'
    ? mayRepeat
    : Boolean(payload[mayRepeat.knownBy as keyof typeof payload]);
}
