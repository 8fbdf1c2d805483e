import { lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import ipaddr from 'ipaddr.js';
import { Failure } from '../../shared/failure.ts';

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
