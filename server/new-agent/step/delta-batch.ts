const FULL_AT = 256;
const LONGEST_WAIT_MS = 100;

/** Collects the words of an answer for a moment, since each event is stored and sent separately. */
export function createDeltaBatch(send: (text: string) => void) {
  let gathered = '';
  let timer: NodeJS.Timeout | undefined;

  function flush() {
    clearTimeout(timer);
    timer = undefined;
    const text = gathered;
    gathered = '';
    if (text) send(text);
  }

  function add(delta: string) {
    gathered += delta;
    if (gathered.length >= FULL_AT) flush();
    else timer ??= setTimeout(flush, LONGEST_WAIT_MS).unref();
  }

  return { add, flush };
}
