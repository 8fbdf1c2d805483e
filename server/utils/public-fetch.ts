import { lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import ipaddr from 'ipaddr.js';
import { Agent, buildConnector, fetch, type RequestInit, type Response } from 'undici';
import { Failure } from '../../shared/failure.ts';
import { MAX_DOWNLOAD_BYTES } from '../../shared/services/bounded-body.ts';
import { boundedResponse } from './bounded-response.ts';
import { fetchPatiently, LONGEST_ANSWER_MS } from './patient-fetch.ts';

const CONNECT_TIMEOUT_MS = 30_000;

/**
 * Fetches an address that came from outside. It may lead to the public network only, whatever its
 * spelling, its name's entry or a redirect says, or else a service could read what this computer and
 * its neighbours show to nobody else. A proxy in `dispatcher` finds the way itself.
 */
export const fetchPublicly = (address: string, options: RequestInit = {}) =>
  fetch(address, { ...options, dispatcher: options.dispatcher ?? connections });

const MOST_HOPS = 5;

/**
 * Asks a service, wherever it stands, or fetches one of its files. Whatever it leads on to must be
 * public, gets no credentials, and is read only.
 */
export async function fetchOfService(
  service: string,
  address: string,
  request: RequestInit = {},
): Promise<Response> {
  const answer = await askHost(service, address, request, (target, options) =>
    fetchPatiently(target, options, MAX_DOWNLOAD_BYTES),
  );
  if (typeof answer !== 'string') return answer;
  const { signal } = request;
  return boundedResponse(await fetchPublicly(answer, { signal }), MAX_DOWNLOAD_BYTES);
}

/** Follows where a host leads for as long as it leads to itself. A foreign address is only told. */
export async function askHost(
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

export function isPublicAddress(address: string) {
  const parsed = ipaddr.process(address);
  // Networks without IPv4 reach its hosts by addresses that end in theirs.
  if (parsed.range() === 'rfc6052')
    return isPublicAddress(parsed.toByteArray().slice(-4).join('.'));
  if (parsed.range() !== 'unicast') return false;
  const [first = 0] = parsed.toByteArray();
  return parsed.kind() === 'ipv4' || first >> 5 === 0b001;
}

const refusal = (host: string) =>
  new Failure(`${host} is no public address`, { code: 'ADDRESS_NOT_PUBLIC' });

/** Finds only public addresses for a name. */
export const publicLookup: LookupFunction = (host, options, callback) =>
  lookup(host, { ...options, all: true }, (error, found = []) => {
    const isPublic = found.every(({ address }) => isPublicAddress(address));
    const failure = error ?? (isPublic ? null : refusal(host));
    if (failure || options.all) return callback(failure, found);
    const [{ address, family } = { address: '', family: 4 }] = found;
    callback(null, address, family);
  });

/** An address that is written out is looked up nowhere. */
export function refuseWrittenAddress(hostname: string) {
  const host = hostname.replace(/^\[|\]$/g, '');
  return isIP(host) && !isPublicAddress(host) ? refusal(host) : undefined;
}

const connectAnywhere = buildConnector({ timeout: CONNECT_TIMEOUT_MS });
const connectPublicly = buildConnector({ timeout: CONNECT_TIMEOUT_MS, lookup: publicLookup });

const connections = new Agent({
  headersTimeout: LONGEST_ANSWER_MS,
  bodyTimeout: LONGEST_ANSWER_MS,
  connect(options, callback) {
    const { protocol, hostname, port } = options;
    if (isOwnService(`${protocol}//${hostname}${port ? `:${port}` : ''}`)) {
      return connectAnywhere(options, callback);
    }
    const refused = refuseWrittenAddress(hostname);
    if (refused) return callback(refused, null);
    connectPublicly(options, callback);
  },
});

/** A service that a setting puts in the place of the real one may stand on this computer. */
const isOwnService = (origin: string) =>
  Object.entries(process.env).some(
    ([name, value = '']) =>
      /^(MORLAVEX_\w+|APP_BACKEND_BASE)_URL$/.test(name) && URL.parse(value)?.origin === origin,
  );
