/** The first and the last byte of a part of a file, both included. */
export interface ByteRange {
  start: number;
  end: number;
}

/**
 * The part of a file that a `Range` header asks for. Null when the file has no such part; undefined
 * when the header can't be understood, as with several ranges at once.
 */
export function parseByteRange(header: string, size: number): ByteRange | null | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/i.exec(header.trim()) ?? [];
  if (!first && !last) return undefined;
  const range = first
    ? { start: Number(first), end: Math.min(last ? Number(last) : size - 1, size - 1) }
    : { start: Math.max(0, size - Number(last)), end: size - 1 };
  return range.end < range.start ? null : range;
}
