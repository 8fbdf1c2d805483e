import { useEffect, useRef } from 'react';
import { isCanvasCovered, isTextEntryTarget } from '../../ui/key-target.ts';

/** Space plays and pauses the selected recording, unless a text field has the focus. */
export function useSpaceKey(isListening: boolean, toggle: () => void) {
  const latest = useRef(toggle);
  useEffect(() => {
    latest.current = toggle;
  });
  useEffect(() => {
    if (!isListening) return;
    const press = (event: KeyboardEvent) => {
      if (event.key !== ' ' || isCanvasCovered() || isTextEntryTarget(event.target)) return;
      // Players, buttons and menus use the key themselves.
      if ((event.target as Element).closest('audio, video, button, select')) return;
      event.preventDefault();
      latest.current();
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [isListening]);
}
