/** Ends a request once nothing has come for so long. What comes may take its time. */
export async function withinSilence<Result>(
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
