const CHUNK = 0x8000;

/** Encodes bytes in chunks, because each byte is an argument and too many arguments fail. */
export function toBase64(bytes: Uint8Array) {
  const parts: string[] = [];
  for (let start = 0; start < bytes.length; start += CHUNK) {
    // Spreading the bytes into a call takes five times as long.
    const chunk = bytes.subarray(start, start + CHUNK);
    parts.push(Reflect.apply(String.fromCharCode, undefined, chunk));
  }
  return btoa(parts.join(''));
}

export function fromBase64(text: string) {
  const letters = atob(text);
  const bytes = new Uint8Array(letters.length);
  // `Uint8Array.from` takes thirty times as long.
  for (let at = 0; at < letters.length; at += 1) bytes[at] = letters.charCodeAt(at);
  return bytes;
}
