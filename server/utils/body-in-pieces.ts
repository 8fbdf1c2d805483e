const PIECE_BYTES = 64 * 1024;

/** The options with which `fetch` sends a body in pieces and calls `onSending` for each, and at the end. */
export function bodyInPieces(content: string | Uint8Array, onSending: (isLast: boolean) => void) {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  function* pieces() {
    for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
      onSending(false);
      yield bytes.subarray(start, start + PIECE_BYTES);
    }
    onSending(true);
  }
  return {
    body: ReadableStream.from(pieces()),
    duplex: 'half' as const,
    /** Without a length, the content would be sent in chunks, which not all servers accept. */
    length: bytes.length,
  };
}
