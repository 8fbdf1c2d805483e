/**
 * Runs a request and aborts it when nothing has arrived for the given time. The whole answer may
 * take longer.
 */
export async function abortWhenSilent<Result>(
  ms: number,
  work: (signal: AbortSignal, onPart: () => void) => Promise<Result>,
) {
  const silence = new AbortController();
  const end = () => silence.abort(new DOMException('Nothing came any more', 'TimeoutError'));
  const timer = setTimeout(end, ms);
  try {
    return await work(silence.signal, () => timer.refresh());
  } finally {
    clearTimeout(timer);
  }
}
