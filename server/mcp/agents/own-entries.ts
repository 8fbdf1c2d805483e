import { isDeepStrictEqual } from 'node:util';
import { asObject, stringOf } from '../../../shared/fields.ts';
import type { McpConnection } from '../../../shared/mcp/types.ts';

export const SERVER_NAME = 'Morlavex';
/** The names that earlier versions gave our entry. */
export const OLDER_SERVER_NAMES = ['morlavex', 'morlavex-mcp'];

/** Tells our entries in other agents' files from entries that somebody else has written. */
export function createOwnEntries(isFormerToken: (token: string) => boolean) {
  /** The entry last written into each file. */
  const written = new Map<string, unknown>();

  function sameConnection(entry: unknown, { url, token }: McpConnection) {
    const found = readEntry(entry);
    return (
      isOurAddress(found.url) && found.url === url && found.authorization === `Bearer ${token}`
    );
  }

  return {
    sameConnection,

    /** Whether the entry is ours, so that it may be replaced or removed. */
    isOurs(file: string, entry: unknown, connection: McpConnection) {
      const { url, authorization = '' } = readEntry(entry);
      return (
        sameConnection(entry, connection) ||
        (written.has(file) && isDeepStrictEqual(entry, written.get(file))) ||
        (isOurAddress(url) && isFormerToken(authorization.replace(/^Bearer /, '')))
      );
    },

    remember: (file: string, entry: unknown) => written.set(file, entry),
    forget: (file: string) => written.delete(file),
  };
}

/** The fields of our entries that hold the address and the token, or the program that knows them. */
const CONNECTION_FIELDS = ['url', 'headers', 'http_headers', 'command', 'args', 'env'];

/** The entry as somebody has left it, with the address and the token of the wanted one. */
export function withConnectionOf(
  present: unknown,
  wanted: Record<string, unknown>,
  fields = CONNECTION_FIELDS,
) {
  const renewed = { ...asObject(present) };
  for (const field of fields.filter((name) => name in wanted)) {
    const [before, after] = [asObject(renewed[field]), asObject(wanted[field])];
    renewed[field] = after ? { ...before, ...after } : wanted[field];
  }
  return renewed;
}

/** Whether the agent can reach us with this entry. Further fields are the person's own. */
export function isConnected(present: unknown, wanted: Record<string, unknown>) {
  const entry = asObject(present);
  if (!entry || entry.enabled === false || entry.disabled === true) return false;
  return isDeepStrictEqual(withConnectionOf(entry, wanted, Object.keys(wanted)), entry);
}

export type OwnEntries = ReturnType<typeof createOwnEntries>;

function readEntry(entry: unknown) {
  const { url, env, headers, http_headers: httpHeaders, auth } = asObject(entry) ?? {};
  const variables = asObject(env) ?? {};
  const [authorization] = [headers, httpHeaders, asObject(auth)?.headers].flatMap(
    (holder) => asObject(holder)?.Authorization ?? [],
  );
  const token = variables.MORLAVEX_MCP_TOKEN;
  return {
    url: stringOf(url ?? variables.MORLAVEX_MCP_URL),
    authorization: stringOf(authorization ?? (token && `Bearer ${token}`)),
  };
}

function isOurAddress(address: string | undefined) {
  const url = URL.parse(address ?? '');
  return url?.protocol === 'http:' && url.hostname === '127.0.0.1' && url.pathname === '/mcp';
}
