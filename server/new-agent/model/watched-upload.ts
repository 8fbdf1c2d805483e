const PIECE_BYTES = 64 * 1024;

/** The options with which `fetch` sends a text in pieces and calls `onSending` for each. */
export function watchedUpload(text: string, onSending: () => void) {
  const bytes = Buffer.from(text);
  function* pieces() {
    for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
      onSending();
      yield bytes.subarray(start, start + PIECE_BYTES);
    }
    onSending();
  }
  return {
    body: ReadableStream.from(pieces()),
    duplex: 'half' as const,
    /** Without a length, the text would be sent in chunks, which not all servers accept. */
    length: bytes.length,
  };
}
