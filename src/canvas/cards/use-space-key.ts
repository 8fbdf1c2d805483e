import { useEffect, useRef } from 'react';
import { isCanvasCovered, isTextEntryTarget } from '../../ui/key-target.ts';

/** Space starts and stops the selected recording, unless it is written somewhere. */
export function useSpaceKey(isListening: boolean, toggle: () => void) {
  const latest = useRef(toggle);
  useEffect(() => {
    latest.current = toggle;
  });
  useEffect(() => {
    if (!isListening) return;
    const press = (event: KeyboardEvent) => {
      if (event.key !== ' ' || isCanvasCovered() || isTextEntryTarget(event.target)) return;
      // The player and buttons have the key for themselves.
      if ((event.target as Element).closest('audio, button, select')) return;
      event.preventDefault();
      latest.current();
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [isListening]);
}
