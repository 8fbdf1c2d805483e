import { useEffect, useState } from 'react';
import { callShell } from './shell.ts';

export type BackendState = 'starting' | 'ready' | 'not-running';

const ASK_AGAIN = 15_000;
/** A running backend answers sooner than this. */
const ANSWERS_WITHIN = 400;

/** Whether the local backend runs. Asking for its address also starts it when it is down. */
export function useBackendState() {
  const [state, setState] = useState<BackendState>('starting');
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt asks at once.
  useEffect(() => {
    let isOver = false;
    let next: ReturnType<typeof setTimeout>;

    async function ask() {
      const slow = setTimeout(() => setState('starting'), ANSWERS_WITHIN);
      const answer = await callShell('backend-address').then(
        () => 'ready' as const,
        () => 'not-running' as const,
      );
      clearTimeout(slow);
      if (isOver) return;
      setState(answer);
      next = setTimeout(ask, ASK_AGAIN);
    }

    ask();
    return () => {
      isOver = true;
      clearTimeout(next);
    };
  }, [attempt]);

  return { state, tryAgain: () => setAttempt((count) => count + 1) };
}
