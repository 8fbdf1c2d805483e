const DATA_URL = /data:[a-z\d.+/-]+;base64,[a-z\d+/=\s]*/gi;
const WEB_ADDRESS = /https?:\/\/\S+/gi;
const SIGNATURE = /X-Goog-Signature|X-Amz-Signature|sig=|token=/i;
// "{8}…*" and not "{8,}": that one runs out of stack on a text of many megabytes.
const BEARER_TOKEN = /Bearer\s+[a-z\d._~+/=-]{8}[a-z\d._~+/=-]*/gi;
const SECRET_KEY = /\bsk-[a-z\d._-]{8}[a-z\d._-]*/gi;
/** A home folder is named after its owner. */
const HOME_PATH = /(?:file:\/\/)?(?:\/(?:Users|home)\/|[a-z]:\\Users\\)[^\s"'`,;)]+/gi;
/** The domain is optional so that a long word without one is read once, not once for each letter. */
const MAIL_ADDRESS = /[a-z\d._%+-]+(@[a-z\d.-]+\.[a-z]{2,})?/gi;

/** Text without media, keys, signed addresses and e-mail addresses. Takes anything, never fails. */
export function redactSensitiveText(value: unknown) {
  const text = toText(value)
    .replace(DATA_URL, '[image]')
    .replace(WEB_ADDRESS, (address) => (isSigned(address) ? '[signed-url]' : address))
    .replace(BEARER_TOKEN, 'Bearer [redacted]')
    .replace(SECRET_KEY, '[redacted]')
    .replace(HOME_PATH, '[path]');
  if (!text.includes('@')) return text;
  return text.replace(MAIL_ADDRESS, (word, domain) => (domain ? '[redacted]' : word));
}

function isSigned(address: string) {
  const query = address.indexOf('?', address.indexOf('//') + 3);
  return query > 0 && SIGNATURE.test(address.slice(query + 1));
}

export function toText(value: unknown) {
  try {
    return String(value ?? '');
  } catch {
    // An object may have no text at all.
    return '';
  }
}
