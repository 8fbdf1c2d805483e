const PIECE_BYTES = 64 * 1024;

/** What `fetch` needs to send a text, and to tell of it while it does. */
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
    /** Without it the text would go out in chunks, which not every server takes. */
    length: bytes.length,
  };
}
