import { buildConnector, fetch, type RequestInit, type Response } from 'undici';
import { LARGEST_RESULT_BYTES } from '../../shared/services/bounded-body.ts';
import { boundedResponse } from './bounded-response.ts';
import { createConnections } from './connections.ts';
import { fetchPatiently, MAX_ANSWER_MS } from './patient-fetch.ts';
import { publicLookup, refusePrivateIp } from './public-address.ts';
import type { ServiceRequest } from './send-order.ts';

const CONNECT_TIMEOUT_MS = 30_000;

/**
 * Fetches an address that came from outside. Only public addresses are allowed, however they are
 * written, resolved or redirected; otherwise a web service could read data from this computer and
 * its local network. With a proxy in `dispatcher`, the proxy has to check the address.
 */
export const fetchPublicly = (address: string, options: RequestInit = {}) =>
  fetch(address, { ...options, dispatcher: options.dispatcher ?? connections });

const MOST_HOPS = 5;

/**
 * Sends a request to a service, or fetches one of its files. The service itself may be anywhere,
 * but a redirect to another host must be public, and is followed without credentials and only as a
 * GET request.
 */
export async function fetchFromService(
  service: string,
  address: string,
  request: ServiceRequest = {},
  largestAnswer = LARGEST_RESULT_BYTES,
): Promise<Response> {
  const answer = await fetchWithinHost(service, address, request, (target, options) =>
    fetchPatiently(target, options, largestAnswer),
  );
  if (typeof answer !== 'string') return answer;
  const { signal } = request;
  return boundedResponse(await fetchPublicly(answer, { signal }), largestAnswer);
}

/**
 * Sends a request and follows redirects within the same host. Returns the address of a redirect to
 * another host instead of following it.
 */
export async function fetchWithinHost(
  host: string,
  address: string,
  request: ServiceRequest,
  send: (target: string, request: ServiceRequest) => Promise<Response>,
): Promise<Response | string> {
  const origin = URL.parse(host)?.origin;
  let target = address;
  let options: ServiceRequest = { ...request, redirect: 'manual' };
  for (let hop = 0; hop < MOST_HOPS && URL.parse(target)?.origin === origin; hop += 1) {
    const response = await send(target, options);
    const location = response.headers.get('location');
    if (!location || response.status < 300 || response.status > 399) return response;
    await response.body?.cancel();
    target = new URL(location, target).href;
    const keepsOrder = [307, 308].includes(response.status);
    if (!keepsOrder) options = { ...options, method: 'GET', body: undefined };
  }
  return target;
}

const connectAnywhere = buildConnector({ timeout: CONNECT_TIMEOUT_MS });
const connectPublicly = buildConnector({ timeout: CONNECT_TIMEOUT_MS, lookup: publicLookup });

const connections = createConnections(
  {
    headersTimeout: MAX_ANSWER_MS,
    bodyTimeout: MAX_ANSWER_MS,
    connect(options, callback) {
      const { protocol, hostname, port } = options;
      if (isOwnService(`${protocol}//${hostname}${port ? `:${port}` : ''}`)) {
        return connectAnywhere(options, callback);
      }
      const refused = refusePrivateIp(hostname);
      if (refused) return callback(refused, null);
      connectPublicly(options, callback);
    },
  },
  async (hostname) => (await import('./user-proxy.ts')).refuseBehindProxy(hostname),
);

/**
 * Whether the address belongs to a service that an environment variable sets. Such a replacement
 * may run on this computer.
 */
const isOwnService = (origin: string) =>
  Object.entries(process.env).some(
    ([name, value = '']) =>
      /^(MORLAVEX_\w+|APP_BACKEND_BASE)_URL$/.test(name) && URL.parse(value)?.origin === origin,
  );
