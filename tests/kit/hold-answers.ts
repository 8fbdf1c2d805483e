/**
 * Lets a stand-in wait with its answers to these requests. The returned function ends the waiting, and
 * all other misbehaviour of the stand-in.
 */
export async function holdAnswers({ url }: { url: string }, route: string, times = 1) {
  const faults = `${url}/sandbox/faults`;
  const body = JSON.stringify({ route, times, delayMs: 600_000 });
  await fetch(faults, { method: 'POST', body });
  return () => fetch(faults, { method: 'DELETE' });
}
