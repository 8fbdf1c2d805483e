const DATA_URL = /data:[a-z\d.+/-]+;base64,[a-z\d+/=\s]*/gi;
const WEB_ADDRESS = /https?:\/\/\S+/gi;
const SIGNATURE = /X-Goog-Signature|X-Amz-Signature|sig=|token=/i;
// Written as "{8}…*", since "{8,}" overflows the stack on a text of many megabytes.
const BEARER_TOKEN = /Bearer\s+[a-z\d._~+/=-]{8}[a-z\d._~+/=-]*/gi;
const SECRET_KEY = /\bsk-[a-z\d._-]{8}[a-z\d._-]*/gi;
/** Paths in a home folder, which contain the owner's name. */
const HOME_PATH = /(?:file:\/\/)?(?:\/(?:Users|home)\/|[a-z]:\\Users\\)[^\s"'`,;)]+/gi;
/**
 * An e-mail address, or a word that could begin one. With an optional domain, a long word is
 * scanned once and not again from each letter.
 */
const MAIL_ADDRESS = /[a-z\d._%+-]+(@[a-z\d.-]+\.[a-z]{2,})?/gi;

/**
 * The text without inline media, keys, signed addresses, home folders and e-mail addresses. Accepts
 * any value and never throws.
 */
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
    // Converting an object to text can throw.
    return '';
  }
}
