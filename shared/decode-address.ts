/** Decodes a part of an address; undefined if a percent sign in it means nothing. */
export function decodeAddress(part: string) {
  try {
    return decodeURIComponent(part);
  } catch {
    return undefined;
  }
}
