import { lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import ipaddr from 'ipaddr.js';
import { buildConnector, fetch, type RequestInit, type Response } from 'undici';
import { Failure } from '../../shared/failure.ts';
import { MAX_DOWNLOAD_BYTES } from '../../shared/services/bounded-body.ts';
import { boundedResponse } from './bounded-response.ts';
import { createConnections } from './connections.ts';
import { fetchPatiently, MAX_ANSWER_MS } from './patient-fetch.ts';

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
  request: RequestInit = {},
  largestAnswer = MAX_DOWNLOAD_BYTES,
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
  request: RequestInit,
  send: (target: string, request: RequestInit) => Promise<Response>,
): Promise<Response | string> {
  const origin = URL.parse(host)?.origin;
  let target = address;
  let options: RequestInit = { ...request, redirect: 'manual' };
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

/**
 * Whether the address stands for another one: some VPNs answer every name with an address of
 * 198.18.0.0/15, and lead it on.
 */
function isStandIn(address: string) {
  const [first = 0, second = 0] = ipaddr.process(address).toByteArray();
  return ipaddr.IPv4.isValid(address) && first === 198 && second >> 1 === 9;
}

export function isPublicAddress(address: string) {
  const parsed = ipaddr.process(address);
  // A NAT64 address, with which IPv6 networks reach IPv4 hosts. Its last four bytes are the IPv4
  // address.
  if (parsed.range() === 'rfc6052')
    return isPublicAddress(parsed.toByteArray().slice(-4).join('.'));
  if (isStandIn(address)) return true;
  const [first = 0] = parsed.toByteArray();
  if (parsed.range() !== 'unicast') return false;
  return parsed.kind() === 'ipv4' || first >> 5 === 0b001;
}

export const refusal = (host: string) =>
  new Failure(`${host} is no public address`, { code: 'ADDRESS_NOT_PUBLIC' });

/** Resolves a name like `dns.lookup`, but fails if any of its addresses isn't public. */
export const publicLookup: LookupFunction = (host, options, callback) =>
  lookup(host, { ...options, all: true }, (error, all = []) => {
    // Such VPNs also answer with a private IPv6 address, which isn't needed.
    const standIns = all.filter(({ address }) => isStandIn(address));
    const found = standIns.length > 0 ? standIns : all;
    const isPublic = found.every(({ address }) => isPublicAddress(address));
    const failure = error ?? (isPublic ? null : refusal(host));
    if (failure || options.all) return callback(failure, found);
    const [{ address, family } = { address: '', family: 4 }] = found;
    callback(null, address, family);
  });

/**
 * Refuses a host that is written as a private IP address. Such a host is never looked up, so
 * `publicLookup` can't check it.
 */
export function refusePrivateIp(hostname: string) {
  const host = hostname.replace(/^\[|\]$/g, '');
  return isIP(host) && !isPublicAddress(host) ? refusal(host) : undefined;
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
